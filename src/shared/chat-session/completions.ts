import type { TaskStatus } from '../messages/message.ts';

/** A turn that has ended, kept until a page says that the user knows. */
export interface IdentityCompletion {
  eventId: string;
  identityKey: string;
  chatId: string;
  subChatId: string;
  assistantMessageId: string;
  taskStatus: TaskStatus;
  /** Milliseconds. */
  completedAt: number;
}
