import { isMac } from '#renderer/platform/design/key-hint.tsx';
import { matchesShortcut } from '#renderer/platform/workbench/shortcuts.ts';

/** The shortcuts that work while the focus is in a page's tab, also in the page itself. */
export const siteShortcuts = {
  address: 'mod+l',
  reload: 'mod+r',
} as const;

export type SiteShortcut = keyof typeof siteShortcuts;

export function findSiteShortcut(event: KeyboardEvent): SiteShortcut | undefined {
  if (event.isComposing || event.repeat) return undefined;
  const names = Object.keys(siteShortcuts) as SiteShortcut[];
  return names.find((name) => matchesShortcut(event, siteShortcuts[name], isMac));
}
