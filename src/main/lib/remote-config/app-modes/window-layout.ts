import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { BUSINESS_DASHBOARD_ID } from '#shared/dashboards/business-dashboard.ts';
import { AppProfile, type AppProfileFacade } from '#shared/profile/app-profile.ts';
import {
  getNavigationEmbeddedAppId,
  localizeProfileText,
  resolveProfileSystemViewTarget,
  type SystemView,
  type SystemViewTarget,
  systemViews,
} from '#shared/profile/navigation.ts';
import { resolveLocaleGroup } from '#shared/profile/product.ts';
import type { NavigationItem } from '#shared/profile/schema/navigation.ts';
import { getDynamicEmbeddedAppState } from '../client-config/adapters/embedded-apps.ts';

const log = createCategoryLogger('WindowLayout');

interface NavigationLink {
  name: string;
  /** Empty for an application whose pages come from a package. */
  url: string;
  /** Set for an application that opens inside the window. */
  embeddedAppId?: string;
  /** The name of the group that the link belongs to. */
  group?: string;
}

/** Returns the web pages that an organisation adds to the sidebar. */
function listNavigationLinks(profile: AppProfileFacade, language: string): NavigationLink[] {
  const script = resolveLocaleGroup(language);
  const { configs: embeddedApps } = getDynamicEmbeddedAppState();
  const nameOf = ({ name, nameI18n }: Pick<NavigationItem, 'name' | 'nameI18n'>): string =>
    localizeProfileText(script, name, nameI18n);
  const toLinks = (item: NavigationItem, group?: string): NavigationLink[] => {
    const web = item.embeddedApp?.web;
    const url = item.url ?? (web?.kind === 'online' ? web.url : '');
    const isEmbedded = item.embeddedApp !== undefined || item.openMode === 'embedded';
    const route = getNavigationEmbeddedAppId(item);
    const embeddedAppId = isEmbedded && Object.hasOwn(embeddedApps, route) ? route : undefined;
    return url || embeddedAppId ? [{ name: nameOf(item), url, embeddedAppId, group }] : [];
  };
  return (profile.sidebar.navigation()?.items ?? []).flatMap((node) =>
    node.kind === 'group'
      ? node.children.flatMap((item) => toLinks(item, nameOf(node)))
      : toLinks(node),
  );
}

/** Returns what the account's organisation shows in place of a market view. */
export function resolveSystemView(view: SystemView, profile = AppProfile): SystemViewTarget {
  const { sidebar } = profile;
  const target = resolveProfileSystemViewTarget({
    enabled: sidebar.systemViewOverridesEnabled(),
    view,
    overrides: sidebar.systemViewOverrides(),
    navigation: sidebar.navigation(),
  });
  // A package can name an application that the account's server does not offer.
  const isKnown =
    target.kind !== 'embedded-app' ||
    Object.hasOwn(getDynamicEmbeddedAppState().configs, target.embeddedAppId);
  return isKnown ? target : { kind: 'unavailable', reason: 'node-not-embedded' };
}

/** Returns the web applications that replace market views. A view without a usable one stays as it is. */
function listSystemViewApps(profile: AppProfileFacade): Partial<Record<SystemView, string>> {
  const apps: Partial<Record<SystemView, string>> = {};
  for (const view of systemViews) {
    const target = resolveSystemView(view, profile);
    if (target.kind === 'embedded-app') apps[view] = target.embeddedAppId;
    if (target.kind !== 'unavailable') continue;
    log.warn('The page that replaces a view is unavailable', { view, reason: target.reason });
  }
  return apps;
}

/**
 * Returns the sidebar's names by entry. A text for one language has "ZhCN" or "En" behind its entry, as in "cronEn" and
 * "officeAppsTitleEn".
 */
function readEntryNames(profile: AppProfileFacade, language: string): Record<string, string> {
  const texts = profile.effective?.sidebar?.text ?? {};
  const suffix = language.startsWith('zh') ? 'ZhCN' : 'En';
  const own = Object.entries(texts)
    .filter(([key]) => key.endsWith(suffix))
    .map(([key, text]) => [key.slice(0, -suffix.length).replace(/Title$/, ''), text]);
  return { ...texts, ...Object.fromEntries(own) };
}

/** What profiles arrange as one, and the sidebar shows as several entries. */
const entriesOfGroups: Partial<Record<string, string[]>> = {
  ecommerceApps: [BUSINESS_DASHBOARD_ID, 'reference-kits'],
};

function namingEachEntry(ids: readonly string[]): string[] {
  return ids.flatMap((id) => entriesOfGroups[id] ?? [id]);
}

/** Returns how the active mode and the account's profile arrange the window. */
export function readWindowLayout(language: string, profile = AppProfile) {
  const { chatInput, policy, sidebar, ui } = profile;
  return {
    appModeId: profile.appModeId,
    order: namingEachEntry(sidebar.order()),
    names: readEntryNames(profile, language),
    hiddenIds: namingEachEntry(ui.listHidden('sidebar')),
    links: listNavigationLinks(profile, language),
    systemViewApps: listSystemViewApps(profile),
    /** The entries that other screens hide. */
    hiddenEntries: {
      /** Only products that were made for a customer hide these. */
      global: profile.isCustomerProfile ? ui.listHidden('global') : [],
      homepage: ui.listHidden('homepage'),
      settings: ui.listHidden('settings'),
      usage: ui.listHidden('usage'),
      userProfile: ui.listHidden('userProfile'),
    },
    /** What the message box says while the agent works. */
    busyPlaceholder: chatInput.copy('generating', language),
    markets: {
      isEnterpriseFirst: policy.flag('marketplace.enterpriseMarketTabFirst'),
      /** The kinds that members may add themselves, whatever the market's own settings say. */
      alwaysAllowedUploads: {
        skill: false,
        plugin: policy.flag('plugins.forceAllowPersonalUpload'),
        connector: policy.flag('connectors.forceAllowPersonalUpload'),
      },
      emptyStates: {
        skills: policy.enterpriseMarketEmptyStatePresentation('skills'),
        plugins: policy.enterpriseMarketEmptyStatePresentation('plugins'),
      },
    },
  };
}
