import type { TurnQueueService } from '#main/lib/chat-sessions/queue/turn-queue-service.ts';
import { shortId } from '#shared/bound-logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Deps {
  queue: Pick<TurnQueueService, 'getQueueState' | 'resumeQueue'>;
  log: CategoryLogger;
}

/**
 * Resumes a queue that the user has stopped, because the sender of a new message expects an answer. Only the user's own
 * message starts again what they had written in the window.
 */
export async function resumeQueueIfUserStopped(
  subChatId: string,
  isOwner: boolean,
  { queue, log }: Deps,
): Promise<void> {
  const fields = { subChat: shortId(subChatId) };
  try {
    const { pauseReason, items } = queue.getQueueState(subChatId);
    if (pauseReason !== 'user_stop') return;
    if (!isOwner && items.some(({ source }) => source === 'desktop')) return;
    log.info('Resuming user-stopped queue for inbound IM message', fields);
    await queue.resumeQueue(subChatId);
  } catch (error) {
    const message = 'Failed to auto-resume user-stopped queue for inbound IM message';
    log.warn(message, { ...fields, error: errorMessage(error) });
  }
}
