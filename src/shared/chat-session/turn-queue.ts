import * as z from 'zod';
import { userMessagePartsSchema } from '../messages/user-message-parts.ts';
import type { UserMessagePart } from '../messages/parts.ts';
import type { TurnInputSource, TurnInputState } from '../turn-inputs.ts';

/** What happens to a message sent while a turn runs: it waits for its own turn, or joins the running one. */
export const followUpModeSchema = z.enum(['queue', 'steer']);

export type FollowUpMode = z.infer<typeof followUpModeSchema>;

/** "turn_failed" ends by itself with the next turn that goes well. */
export type QueuePauseReason = 'user_stop' | 'start_failed' | 'turn_failed';

/** A message that waits for its turn. */
export interface TurnInputQueueItem {
  id: string;
  messageId: string;
  /** The text that can be edited. */
  prompt: string;
  userMessageParts?: UserMessagePart[];
  promptPreview: string;
  attachmentCount: number;
  queuedAt: string;
  state: TurnInputState;
  version: number;
  source: TurnInputSource;
  deliveryPolicy: string;
  /** The system wrote it for the agent; people need not see it wait. */
  hiddenFromUserQueue?: boolean;
  targetTurnId?: string;
  callerContext?: Record<string, unknown>;
  errorCode?: string;
  errorMessage?: string;
  blockedByPause: boolean;
  /** Somebody is changing it; it and everything behind it waits meanwhile. */
  editing: boolean;
}

/** Everything that waits in one conversation, in order. */
export interface TurnInputQueueSnapshot {
  subChatId: string;
  /** Grows with each change; an older snapshot that arrives late is dropped. */
  queueVersion: number;
  followUpMode: FollowUpMode;
  paused: boolean;
  pauseReason?: QueuePauseReason;
  items: TurnInputQueueItem[];
}

export const subChatSchema = z.object({ subChatId: z.string().min(1) });

export const stopSchema = subChatSchema.extend({
  /** The turn that the page shows; another one that has begun meanwhile goes on. */
  turnId: z.string().optional(),
});

export const queuedMessageSchema = subChatSchema.extend({ id: z.string().min(1) });

export const followUpModeChangeSchema = subChatSchema.extend({ mode: followUpModeSchema });

export const queuedMessageUpdateSchema = queuedMessageSchema.extend({
  prompt: z.string(),
  userMessageParts: userMessagePartsSchema.optional(),
});

export const queueOrderSchema = subChatSchema.extend({
  ids: z.array(z.string()),
  /** Of the snapshot that was put in order. */
  queueVersion: z.int(),
});

export type QueuedMessageUpdate = z.infer<typeof queuedMessageUpdateSchema>;
