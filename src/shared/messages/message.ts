import { isRecord } from '../json.ts';
import type { MessagePart } from './parts.ts';

/** The progress of a message or of a chat's task. */
export type TaskStatus = 'running' | 'completed' | 'cancelled' | 'failed' | 'interrupted';

export type MessageStatus = 'streaming' | 'completed' | 'cancelled' | 'failed';

/** The data stored beside a message's parts. Each area may add its own fields. */
export interface MessageMetadata {
  status?: MessageStatus;
  taskStatus?: TaskStatus;
  /** The last and all of the transcript records that produced this message. */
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

/** Returns true for a user message that was sent into a running turn instead of starting one. */
export function isSteeredMessage({ delivery }: MessageMetadata): boolean {
  return isRecord(delivery) && delivery.kind === 'steer';
}

/** Returns true for an answer in which the agent wrote or did something, which proves that it got the question. */
export function hasAgentOutput(answer: Pick<Message, 'role' | 'parts'> | undefined): boolean {
  if (answer?.role !== 'assistant') return false;
  return answer.parts.some(({ type }) => type === 'text' || type.startsWith('tool-'));
}
