import { EventEmitter } from 'node:events';

interface TaskEvents {
  /** `truncatedAfterSequence` is -1 if no message remains. */
  'chat:history-truncated': [{ chatId: string; subChatId: string; truncatedAfterSequence: number }];
  'task:completed': [{ subChatId: string }];
  'task:failed': [{ subChatId: string; error: string }];
  'task:cancelled': [{ subChatId: string }];
  /**
   * An answer that the end of the application has cut off is marked as interrupted. Emitted inside the transaction, so
   * that what listeners write is stored with it.
   */
  'task:interrupted': [{ chatId: string; subChatId: string }];
  /** The turn waits for an approval or an answer. */
  'task:needs-confirmation': [{ subChatId: string }];
}

/** Announces the ends of turns and changes of a task's history to other services of the main process. */
export const taskEventBus = new EventEmitter<TaskEvents>();
