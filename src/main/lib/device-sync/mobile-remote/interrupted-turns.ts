import { taskEventBus } from '#main/lib/chat-sessions/task-event-bus.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { noteInterruptedTurn } from './restart-interruptions.ts';

/** Has phones learn of the turns that the last end of the application has cut off, even if remote access is off now. */
export function followInterruptedTurns(): Dispose {
  const log = createCategoryLogger('MobileRemote');
  const note = (turn: { chatId: string; subChatId: string }): void => {
    try {
      noteInterruptedTurn(turn);
    } catch (error) {
      // The answer must be marked as interrupted all the same.
      log.warn('Failed to note an interrupted turn', { error: errorMessage(error) });
    }
  };
  taskEventBus.on('task:interrupted', note);
  return () => void taskEventBus.off('task:interrupted', note);
}
