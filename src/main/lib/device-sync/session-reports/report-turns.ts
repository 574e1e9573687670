import { captureSharedChatIdentityOwner } from '#main/auth/accounts.ts';
import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { AgentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import { marketingTask } from '#main/lib/data/chats/core/chat-fields.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { sessionTitleChanges } from '#main/lib/data/chats/session-changes.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { stripHiddenChatContextBlocks } from '#shared/messages/hidden-context.ts';
import {
  type DesktopSessionReporter,
  finalTurnReports,
  readDesktopSession,
  type TurnReport,
} from './session-reporter.ts';

interface Deps {
  reporter: DesktopSessionReporter;
  /** Leaves out the turns of other conversations, and all names. */
  isReported?: (subChatId: string) => boolean;
  turnEvents: Pick<AgentTurnEventStream, 'subscribe'>;
  captureOwner?: () => string;
  log: CategoryLogger;
}

const statuses = {
  'turn.completed': 'completed',
  'turn.failed': 'failed',
  'turn.cancelled': 'cancelled',
} as const;

/** Reports each turn when it ends, and each new name of a conversation, until disposed. */
export function reportTurns({
  reporter,
  isReported,
  turnEvents,
  captureOwner = captureSharedChatIdentityOwner,
  log,
}: Deps): Dispose {
  const running = new Map<string, Pick<TurnReport, 'prompt' | 'startedAt'>>();
  const report = async (subChatId: string, turn: Omit<TurnReport, 'sessionId'>): Promise<void> => {
    const subChat = getSubChatById(subChatId);
    const session = readDesktopSession({ chatId: subChat?.chatId ?? '', subChatId });
    const { sessionId, appModeId } = session;
    const marketingTaskId = marketingTask.read(subChat?.chat);
    const final = marketingTaskId && {
      sessionId,
      status: turn.status,
      owner: captureOwner(),
      marketingTaskId,
      correlation: { subChatId, identityScope: getChatIdentityScope() },
    };
    await reporter.reportSession(session);
    const context = marketingTaskId && { customContext: { marketing_task_id: marketingTaskId } };
    const isKnown = await reporter.reportTurn({ ...turn, ...context, sessionId, appModeId });
    if (isKnown && final) finalTurnReports.emit(final);
  };
  const stopNames = sessionTitleChanges.on(({ chatId, subChatId }) => {
    // Until its engine has named it, the service does not know the conversation.
    if (!isReported && getSubChatById(subChatId)?.sessionId)
      void reporter.reportSession(readDesktopSession({ chatId, subChatId }));
  });
  const stopTurns = turnEvents.subscribe((subChatId, event) => {
    if (event.type === 'turn.started') {
      if (isReported?.(subChatId) === false) running.delete(subChatId);
      else running.set(subChatId, { prompt: '', startedAt: new Date() });
    } else if (event.type === 'user.message') {
      const turn = running.get(subChatId);
      if (turn) turn.prompt ||= stripHiddenChatContextBlocks(event.message.text);
    } else if (event.type in statuses) {
      const turn = running.get(subChatId);
      running.delete(subChatId);
      if (!turn) return;
      const status = statuses[event.type as keyof typeof statuses];
      const failure = event.type === 'turn.failed' ? { errorMessage: event.error.message } : {};
      const { turnId } = event;
      report(subChatId, { ...turn, ...failure, turnId, status, endedAt: new Date() }).catch(
        (error: unknown) =>
          log.warn('Failed to report a turn', { turnId, error: errorMessage(error) }),
      );
    }
  });
  return () => disposeAll([stopNames, stopTurns]);
}
