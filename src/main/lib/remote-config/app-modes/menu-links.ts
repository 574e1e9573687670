import { getLanguage, t } from '#main/lib/desktop/language.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { localizeProfileText } from '#shared/profile/navigation.ts';
import { resolveLocaleGroup } from '#shared/profile/product.ts';
import {
  getDynamicEmbeddedAppState,
  resolveDefaultUserMenuUrl,
  userMenuEmbeddedAppId,
} from '../client-config/adapters/embedded-apps.ts';

const maxLinks = 10;

/** The entries that an organisation need not name. */
const knownLinks = {
  helpDocs: 'menuLinks.helpDocs',
  newUserGuide: 'menuLinks.newUserGuide',
  aboutUs: 'menuLinks.aboutUs',
} as const;

interface MenuLink {
  name: string;
  url: string;
  /** Set for an application that opens inside the window. */
  embeddedAppId?: string;
}

/** Returns the links that the user's organisation adds to the account menu. */
export function listMenuLinks(profile = AppProfile): MenuLink[] {
  const { userMenu, ui } = profile;
  const group = resolveLocaleGroup(getLanguage());
  const items = userMenu.items() ?? [];
  const { configs: embeddedApps } = getDynamicEmbeddedAppState();
  const linked = Object.keys(knownLinks)
    .filter((id) => userMenu.link(id) && items.every((item) => item.id !== id))
    .map((id) => ({ id, visible: true, name: undefined, nameI18n: undefined, url: undefined }));
  return [...items, ...linked]
    .flatMap(({ id, visible, name, nameI18n, url }) => {
      const link = userMenu.link(id);
      if (!visible || link === false || !ui.isVisible('userMenu', id)) return [];
      const known = id in knownLinks && t(knownLinks[id as keyof typeof knownLinks]);
      const label = name ? localizeProfileText(group, name, nameI18n) : known;
      const target = url ?? link ?? resolveDefaultUserMenuUrl(id, getLanguage());
      const route = userMenuEmbeddedAppId(id);
      const embeddedAppId = Object.hasOwn(embeddedApps, route) ? route : undefined;
      return label && target ? [{ name: label, url: target, embeddedAppId }] : [];
    })
    .slice(0, maxLinks);
}
