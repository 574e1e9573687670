import { useEffect } from 'react';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';

const log = createPageLogger('SeenResults');

/** Marks the conversation's finished turns as read while the window has the focus. */
export function useSeenResults(subChatId: string): void {
  const session = usePageSession();
  useEffect(() => {
    const { scope } = session;
    const acknowledge = async (): Promise<void> => {
      if (!document.hasFocus()) return;
      const desktop = getDesktopApi();
      const completions = (await desktop.peekIdentityCompletions?.(scope)) ?? [];
      const seen = completions.filter((completion) => completion.subChatId === subChatId);
      if (seen.length === 0 || !session.isCurrent()) return;
      const eventIds = seen.map(({ eventId }) => eventId);
      await desktop.ackIdentityCompletions?.(eventIds, scope);
    };
    const look = (): void => {
      acknowledge().catch((error: unknown) =>
        log.warn('Failed to mark results as read', { error: String(error) }),
      );
    };
    look();
    window.addEventListener('focus', look);
    const stop = session.onDesktopEvent('onChatStreamComplete', look);
    return () => {
      window.removeEventListener('focus', look);
      stop();
    };
  }, [session, subChatId]);
}
