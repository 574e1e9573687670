import { disposeAll } from '#shared/async/disposable.ts';
import { use, useEffect } from 'react';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';
import { viewedConversation } from '#renderer/platform/tasks/viewed-conversation.ts';
import { CoveredContext } from '#renderer/platform/workbench/panel/uncover-conversation.ts';
import type { Conversation } from './conversation.ts';

const log = createPageLogger('SeenResults');

/** Marks the conversation's answers as read while the user sees it and the window has the focus. */
export function useSeenResults(chatId: string, conversation: Conversation): void {
  const session = usePageSession();
  const { subChatId } = conversation;
  const isCovered = use(CoveredContext);
  useEffect(() => viewedConversation.show({ chatId, subChatId }), [chatId, subChatId]);
  useEffect(() => {
    if (isCovered) return undefined;
    const { scope, rpc } = session;
    let readAnswerId: string | undefined;
    const acknowledge = async (): Promise<void> => {
      const desktop = getDesktopApi();
      const completions = (await desktop.peekIdentityCompletions?.(scope)) ?? [];
      const seen = completions.filter((completion) => completion.subChatId === subChatId);
      if (seen.length === 0 || !session.isCurrent()) return;
      const eventIds = seen.map(({ eventId }) => eventId);
      await desktop.ackIdentityCompletions?.(eventIds, scope);
    };
    const look = (answerId = conversation.lastAnswerId): void => {
      if (!document.hasFocus() || answerId === undefined || answerId === readAnswerId) return;
      readAnswerId = answerId;
      // This covers the earlier answers as well.
      const content = { chatId, subChatId, messageIds: [answerId] };
      Promise.all([rpc.desktopPresence.markContentRead.mutate(content), acknowledge()]).catch(
        (error: unknown) => {
          if (session.isCurrent())
            log.warn('Failed to mark results as read', { error: String(error) });
        },
      );
    };
    look();
    // After a failure, the next attempt waits for the user to return, because a running answer changes all the time.
    const lookAfresh = (): void => {
      readAnswerId = undefined;
      look();
    };
    window.addEventListener('focus', lookAfresh);
    const disposals = [
      conversation.subscribe(() => look()),
      session.onDesktopEvent('onChatStreamComplete', (event) => {
        if (event.subChatId === subChatId) look(event.assistantMessageId);
      }),
    ];
    return () => {
      window.removeEventListener('focus', lookAfresh);
      disposeAll(disposals);
    };
  }, [session, chatId, subChatId, conversation, isCovered]);
}
