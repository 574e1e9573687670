import { isRecord } from '#shared/json.ts';
import {
  bindSelectedBrowserTab,
  type BrowserToolTarget,
  type SelectedBrowserTab,
  selectedTabsFromMessageParts,
} from '#shared/messages/browser-tabs.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';

interface ReadPageSource {
  tabId: number;
  /** Identifies the document that the page's main frame showed. */
  documentId?: string;
}

/** The browser tabs that the user selected for one turn, and the pages that its tools have read. */
export class TurnBrowserTabs {
  readonly #selected = new Map<string, SelectedBrowserTab>();
  readonly #readPageSources = new Map<string, ReadPageSource>();

  get selectedBrowserTabs(): SelectedBrowserTab[] {
    return [...this.#selected.values()];
  }

  /** Adds the tabs of a message that has reached the turn. A known tab is replaced only if its site has changed. */
  appendDispatchedBrowserTabs(parts: readonly UserMessagePart[] = []): void {
    for (const tab of selectedTabsFromMessageParts(parts)) {
      const key = `${tab.tabId}:${tab.browserClientId}`;
      const known = this.#selected.get(key);
      const isSame = known && known.origin === tab.origin && known.localFile === tab.localFile;
      if (!isSame) this.#selected.set(key, tab);
    }
  }

  /** Binds a browser tool's target to the selected tab. Throws an error that is meant for the agent. */
  bind(target: BrowserToolTarget, toolName: string): BrowserToolTarget {
    return bindSelectedBrowserTab(this.selectedBrowserTabs, target, toolName);
  }

  /** Records which page a successful tool call has read. */
  captureBrowserReadPageSource(toolCallId: string, tabId: number, result: unknown): void {
    if (!Number.isSafeInteger(tabId) || tabId < 0 || !isRecord(result) || result.isError) return;
    const documentId = readMainDocumentId(result._meta);
    this.#readPageSources.set(toolCallId, { tabId, ...(documentId && { documentId }) });
  }

  getReadPageSource(toolCallId: string): ReadPageSource | undefined {
    return this.#readPageSources.get(toolCallId);
  }
}

function readMainDocumentId(meta: unknown): string | undefined {
  const frames: unknown[] = isRecord(meta) && Array.isArray(meta.frames) ? meta.frames : [];
  const main = frames
    .filter(isRecord)
    .find(({ frameId, status }) => frameId === 0 && status === 'ok');
  const id = main?.documentId;
  return typeof id === 'string' && /^[\w-]{1,128}$/.test(id) ? id : undefined;
}
