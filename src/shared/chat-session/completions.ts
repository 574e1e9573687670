import type { TaskStatus } from '../messages/message.ts';

/** A turn that has ended. It is kept until a page acknowledges that the user has seen it. */
export interface IdentityCompletion {
  eventId: string;
  identityKey: string;
  chatId: string;
  subChatId: string;
  assistantMessageId: string;
  taskStatus: TaskStatus;
  /** The time of completion, in epoch milliseconds. */
  completedAt: number;
}
