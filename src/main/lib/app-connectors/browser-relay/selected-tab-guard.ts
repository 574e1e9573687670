import type { BrowserToolTarget } from '#shared/messages/browser-tabs.ts';
import type { CallBrowserTool } from './host/pool-entry.ts';

/** The tabs that the user has selected for the running turn. */
interface SelectedTabs {
  /** Binds the target to the selected tab. Throws an error that is meant for the agent. */
  bind(target: BrowserToolTarget, toolName: string): BrowserToolTarget;
}

/** Holds the calls of an agent to the browser and the site of the tabs that the user has selected for its turn. */
export function guardSelectedTabs(
  findSelectedTabs: (subChatId: string) => SelectedTabs | undefined,
  call: CallBrowserTool,
): CallBrowserTool {
  return async (name, input, signal, options = {}) => {
    const { subChatId } = options;
    const selected = subChatId === undefined ? undefined : findSelectedTabs(subChatId);
    const { tabId, expectedBrowserClientId: clientId, expectedOrigin: _claimed, ...rest } = input;
    if (!selected || typeof tabId !== 'number') {
      return call(name, { ...input, expectedOrigin: undefined }, signal, options);
    }
    try {
      const expectedBrowserClientId = typeof clientId === 'string' ? clientId : undefined;
      const target = selected.bind({ tabId, expectedBrowserClientId }, name);
      return await call(name, { ...rest, ...target }, signal, options);
    } catch (error) {
      if (!(error instanceof Error) || signal.aborted) throw error;
      return { isError: true, content: [{ type: 'text', text: error.message }] };
    }
  };
}
