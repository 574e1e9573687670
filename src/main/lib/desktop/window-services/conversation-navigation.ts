import type { ShellWindow } from '#platform/shell/api.ts';
import type { PageMessages } from '../deep-links/page-messages.ts';

interface Deps {
  getMainWorkspaceWindow: () => ShellWindow | undefined;
  bringToFront: (window: ShellWindow) => void;
  messages: Pick<PageMessages, 'sendDeeplinkMessage'>;
}

export interface AgentConversation {
  chatId: string;
  subChatId: string;
}

/** Opens conversations in the main window. `open` returns false if there is none. */
export function createAgentConversationNavigationPort({
  getMainWorkspaceWindow,
  bringToFront,
  messages,
}: Deps): { open: (conversation: AgentConversation) => boolean } {
  return {
    open({ chatId, subChatId }) {
      const window = getMainWorkspaceWindow();
      if (!window || window.isClosed) return false;
      bringToFront(window);
      messages.sendDeeplinkMessage(window, {
        channel: 'main-window:navigate',
        event: { view: 'chat', chatId, subChatId },
      });
      return true;
    },
  };
}
