import type { LocaleGroup } from './product.ts';
import type { Consultation, NavigationItem, ProfileNavigation } from './schema/navigation.ts';
import { parseUrl } from './urls.ts';

/** The market views that an organisation can replace. */
export const systemViews = ['skills', 'connectors', 'plugins'] as const;
export type SystemView = (typeof systemViews)[number];

/** The target that replaces one of the built-in market views. */
export type SystemViewTarget =
  | { kind: 'native'; view: SystemView }
  | { kind: 'embedded-app'; embeddedAppId: string }
  | {
      kind: 'unavailable';
      reason: 'navigation-missing' | 'node-missing' | 'node-not-embedded';
    };

/** Returns the text for a locale group, or else the plain one. */
export function localizeProfileText<Plain, Value>(
  group: LocaleGroup,
  plain: Plain,
  texts: { 'zh-CN'?: Value; 'zh-TW'?: Value; en?: Value } = {},
): Plain | Value {
  if (group === 'default') return texts.en ?? plain;
  return (group === 'zhHant' ? texts['zh-TW'] : undefined) ?? texts['zh-CN'] ?? plain;
}

/** Returns the card with its texts in the language of a locale group. */
export function resolveProfileConsultation(card: Consultation, group: LocaleGroup): Consultation {
  return {
    ...card,
    title: localizeProfileText(group, card.title, card.titleI18n),
    description: localizeProfileText(group, card.description, card.descriptionI18n),
    tags: localizeProfileText(group, card.tags, card.tagsI18n),
    button: localizeProfileText(group, card.button, card.buttonI18n),
  };
}

/** Returns the target with which an organisation has replaced a market view, if any. */
export function resolveProfileSystemViewTarget(request: {
  enabled: boolean;
  view: SystemView;
  overrides: Partial<Record<SystemView, string | readonly string[] | null>> | undefined;
  navigation: ProfileNavigation | undefined;
}): SystemViewTarget {
  const { enabled, view, overrides, navigation } = request;
  const candidates = [overrides?.[view] ?? []].flat().filter((candidate) => candidate.trim());
  if (!enabled || candidates.length === 0) return { kind: 'native', view };
  if (!navigation) return { kind: 'unavailable', reason: 'navigation-missing' };

  const items = navigation.items.flatMap((node) => (node.kind === 'group' ? node.children : node));
  const [item] = candidates.flatMap((candidate) => findItem(items, candidate) ?? []);
  if (!item) return { kind: 'unavailable', reason: 'node-missing' };
  if (item.openMode !== 'embedded' || !(item.url ?? item.embeddedApp)) {
    return { kind: 'unavailable', reason: 'node-not-embedded' };
  }
  return { kind: 'embedded-app', embeddedAppId: getNavigationEmbeddedAppId(item) };
}

/** Returns the id under which an entry's page opens inside the window. */
export function getNavigationEmbeddedAppId({
  id,
  embeddedApp,
}: Pick<NavigationItem, 'id' | 'embeddedApp'>): string {
  return embeddedApp?.route ?? deriveNavigationEmbeddedAppId(id);
}

/** Derives a readable id for an entry's embedded application. Similar entry ids give different results. */
export function deriveNavigationEmbeddedAppId(nodeId: string): string {
  let hash = 2_166_136_261;
  for (let index = 0; index < nodeId.length; index += 1) {
    hash = Math.imul(hash ^ nodeId.charCodeAt(index), 16_777_619);
  }
  const digits = (hash >>> 0).toString(16).padStart(8, '0').slice(0, 6);
  const slug = nodeId
    .toLowerCase()
    .replaceAll(/[^a-z0-9]+/g, '-')
    .replaceAll(/^-|-$/g, '')
    .slice(0, 21)
    .replace(/-$/, '');
  return ['nav', slug, digits].filter(Boolean).join('-');
}

function findItem(items: readonly NavigationItem[], candidate: string): NavigationItem | undefined {
  const address = comparableUrl(candidate);
  if (!address) return items.find(({ id }) => id === candidate);
  return items.find(({ url, embeddedApp }) => {
    const web = embeddedApp?.web;
    return comparableUrl(url ?? (web?.kind === 'online' ? web.url : '')) === address;
  });
}

function comparableUrl(text: string): string | undefined {
  const url = parseUrl(text);
  if (url?.protocol !== 'https:' && url?.protocol !== 'http:') return undefined;
  url.hash = '';
  url.pathname = url.pathname.replace(/(?<!\/)\/+$/, '');
  return url.href;
}
