import * as z from 'zod';
import type { Media } from '../messages/media-parts.ts';
import { userMessagePartsSchema } from '../messages/user-message-parts.ts';
import type { UserMessagePart } from '../messages/parts.ts';
import type { TurnInputSource, TurnInputState } from '../turn-inputs.ts';

/** Says whether a message sent during a turn waits for its own turn or joins the running one. */
export const followUpModeSchema = z.enum(['queue', 'steer']);

export type FollowUpMode = z.infer<typeof followUpModeSchema>;

/** A "turn_failed" pause holds only the user's own messages, and ends with the next successful turn. */
export type QueuePauseReason = 'user_stop' | 'start_failed' | 'turn_failed';

/** A message that waits for its turn. */
export interface TurnInputQueueItem {
  id: string;
  messageId: string;
  /** The text that can be edited. */
  prompt: string;
  userMessageParts?: UserMessagePart[];
  /** The attached images, for clients that do not read parts. */
  images?: Media[];
  promptPreview: string;
  attachmentCount: number;
  queuedAt: string;
  state: TurnInputState;
  version: number;
  source: TurnInputSource;
  deliveryPolicy: string;
  /** True for a system notice to the agent, which the queue does not show. */
  hiddenFromUserQueue?: boolean;
  targetTurnId?: string;
  callerContext?: Record<string, unknown>;
  errorCode?: string;
  errorMessage?: string;
  blockedByPause: boolean;
  /** True while the message is being edited. It and the messages behind it wait until then. */
  editing: boolean;
}

/** The queue of one conversation, in order. */
export interface TurnInputQueueSnapshot {
  subChatId: string;
  /** Grows with each change, so that a page can drop a snapshot that arrives late. */
  queueVersion: number;
  followUpMode: FollowUpMode;
  paused: boolean;
  pauseReason?: QueuePauseReason;
  items: TurnInputQueueItem[];
}

export const subChatSchema = z.object({ subChatId: z.string().min(1) });

export const stopSchema = subChatSchema.extend({
  /** The turn that the page shows. A different turn that has started since keeps running. */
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
  /** The version of the snapshot that the user reordered. */
  queueVersion: z.int(),
});

export type QueuedMessageUpdate = z.infer<typeof queuedMessageUpdateSchema>;
