import type { MessagePart } from './parts.ts';

/** How far the work on a message, or on the task of a chat, has come. */
export type TaskStatus = 'running' | 'completed' | 'cancelled' | 'failed' | 'interrupted';

export type MessageStatus = 'streaming' | 'completed' | 'cancelled' | 'failed';

/** Kept beside the parts of a message. Each area may add fields of its own. */
export interface MessageMetadata {
  status?: MessageStatus;
  taskStatus?: TaskStatus;
  /** The last, and all, records of the engine's transcript that made this message. */
  sdkMessageUuid?: string;
  sdkMessageUuids?: string[];
  [field: string]: unknown;
}

export interface Message {
  id: string;
  role: 'user' | 'assistant' | 'system';
  parts: readonly MessagePart[];
  metadata: MessageMetadata;
}
