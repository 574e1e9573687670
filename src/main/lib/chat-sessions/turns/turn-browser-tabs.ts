import {
  bindSelectedBrowserTab,
  type BrowserToolTarget,
  type SelectedBrowserTab,
  selectedTabsFromMessageParts,
} from '#shared/messages/browser-tabs.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';

/** The browser tabs that the user selected for one turn. */
export class TurnBrowserTabs {
  readonly #selected = new Map<string, SelectedBrowserTab>();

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
}
