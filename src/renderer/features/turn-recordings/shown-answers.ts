import { useEffect } from 'react';
import { usePageSession, useRpc } from '#renderer/platform/identity/page-context.ts';
import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';

const log = createPageLogger('TurnRecordings');

/** Notes in a turn's recording that its end has reached this window. It renders nothing. */
export function ShownAnswers(): null {
  const session = usePageSession();
  const rpc = useRpc();
  useEffect(
    () =>
      session.onDesktopEvent('onChatStreamComplete', ({ turnId: runId }) => {
        rpc.agentLoopDebug.observeRendererEvent
          .mutate({ name: 'answer-shown', runId })
          .catch((error: unknown) =>
            log.warn('Failed to record an event', { error: String(error) }),
          );
      }),
    [session, rpc],
  );
  return null;
}
