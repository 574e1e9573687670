import { EventEmitter } from 'node:events';

interface TaskEvents {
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

/** Announces to other services of the main process that turns have ended or wait for the user. */
export const taskEventBus = new EventEmitter<TaskEvents>();
