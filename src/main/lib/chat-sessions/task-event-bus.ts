import { EventEmitter } from 'node:events';

interface TaskEvents {
  /** `truncatedAfterSequence` is -1 if no message remains. */
  'chat:history-truncated': [{ chatId: string; subChatId: string; truncatedAfterSequence: number }];
}

/** Announces changes of a task's history to other services of the main process. */
export const taskEventBus = new EventEmitter<TaskEvents>();
