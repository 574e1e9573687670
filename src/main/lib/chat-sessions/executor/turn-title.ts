import { hasAssistantHistoryBeforeSequence } from '#main/lib/data/messages/message-lookups.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { type BoundLogger, shortId } from '#shared/bound-logger.ts';
import { isSystemNotification } from '#shared/messages/hidden-context.ts';
import type { SessionTitleService } from '../titles/session-title-service.ts';
import { readSessionRecord } from '../turns/session-record.ts';
import type { Question } from './turn-question.ts';

/** Asks for a title if the question is the first of its conversation. It never rejects. */
export async function requestSessionTitle(
  { subChatId, generateTitle = true, sessionName }: TurnInputParams,
  { message, isRepeated }: Question,
  {
    titles,
    answered,
    log,
  }: {
    titles: Pick<SessionTitleService, 'nameTask'>;
    /** Resolves when the question has been answered. */
    answered: Promise<void>;
    log: BoundLogger;
  },
): Promise<void> {
  try {
    const isNewSession = !hasAssistantHistoryBeforeSequence(subChatId, message.sequence);
    if (!generateTitle || !isNewSession || isSystemNotification(message)) return;
    const { sessionId } = readSessionRecord(subChatId);
    log.info('Session title generation scheduled', {
      session: sessionId && shortId(sessionId),
      trigger: 'first-user-message-persisted',
    });
    const options = {
      generateTitle,
      isNewSession,
      isSessionRecovery: isRepeated,
      sessionName,
      answered,
    };
    await titles.nameTask(subChatId, message.parts, options);
  } catch (error) {
    const errorName = error instanceof Error ? error.name : typeof error;
    log.warn('Session title service request failed', { errorName });
  }
}
