import * as z from 'zod';
import type { PanelTab } from '#renderer/platform/workbench/panel/panel-types.ts';
import type {
  InAppBrowserSessionSnapshot,
  InAppBrowserTabSnapshot,
} from '#shared/in-app-browser/records.ts';

export const siteTabKind = 'site';

const siteTabDataSchema = z.object({ subChatId: z.string() });

/** Returns the conversation that a panel tab belongs to. A new tab belongs to the open one. */
export function conversationOf(tab: PanelTab, openSubChatId: string): string {
  return siteTabDataSchema.safeParse(tab.data).data?.subChatId ?? openSubChatId;
}

export function toPanelTab(site: InAppBrowserTabSnapshot, subChatId: string): PanelTab {
  // A page that could not be loaded leaves the title of the one before.
  const ownTitle = site.loadState === 'failed' ? '' : site.title;
  const title = ownTitle || hostOf(site.pendingUrl ?? site.url);
  const icon = site.faviconUrl;
  return {
    kind: siteTabKind,
    id: site.tabId,
    ...(title && { title }),
    data: { subChatId, ...(icon && { icon }) },
  };
}

function hostOf(url: string): string | undefined {
  return URL.parse(url)?.host;
}

/** A page has no title for a moment while it loads. The tab keeps the former one until then. */
function looksDifferent(before: PanelTab, after: PanelTab): boolean {
  if (!after.title) return false;
  return before.title !== after.title || before.data?.icon !== after.data?.icon;
}

export interface PanelChanges {
  /** Tabs to add or to rename. */
  put: PanelTab[];
  /** A page that has just opened and wants to be seen. */
  show?: PanelTab;
  /** Panel tabs whose page is gone. */
  remove: PanelTab[];
  /** Pages whose panel tab the user has closed. */
  closePages: InAppBrowserTabSnapshot[];
}

/**
 * Compares the panel with the pages of a conversation. `known` holds the pages that the panel had before, which tells
 * a page that the user has closed from a new one.
 */
export function comparePanel(
  panelTabs: readonly PanelTab[],
  { tabs: pages, activeTabId }: Pick<InAppBrowserSessionSnapshot, 'tabs' | 'activeTabId'>,
  subChatId: string,
  known: ReadonlySet<string> | undefined,
): PanelChanges {
  const shown = new Map(
    panelTabs
      .filter((tab) => tab.kind === siteTabKind && tab.id !== '')
      .filter((tab) => conversationOf(tab, subChatId) === subChatId)
      .map((tab) => [tab.id, tab]),
  );
  const changes: PanelChanges = { put: [], remove: [], closePages: [] };
  for (const page of pages) {
    const tab = toPanelTab(page, subChatId);
    const existing = shown.get(page.tabId);
    shown.delete(page.tabId);
    if (!existing && known?.has(page.tabId)) changes.closePages.push(page);
    // The first comparison follows a start, when nothing should come to the front by itself.
    else if (!existing && known && page.tabId === activeTabId) changes.show = tab;
    else if (!existing || looksDifferent(existing, tab)) changes.put.push(tab);
  }
  changes.remove = [...shown.values()];
  return changes;
}
