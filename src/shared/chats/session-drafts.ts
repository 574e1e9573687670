import * as z from 'zod';
import type { SubmittedMessage } from '../chat-session/submit-message.ts';
import { restoredFirstTurnSchema, submitMessageSchema } from '../chat-session/submit-message.ts';

/** A new task before its first message. The task will have these ids. */
export interface SessionDraft {
  chatId: string;
  subChatId: string;
  /**
   * "creating" while the first message is being submitted, and "discarding" until the draft's resources are
   * removed.
   */
  status: 'draft' | 'creating' | 'created' | 'discarding' | 'discarded';
  /** The window that prepares it. No other one can use it. */
  windowStorageId: string;
}

export const sessionDraftRequestSchema = z.object({
  /** Creates a new draft even if the window already has one. */
  forceNew: z.boolean().optional(),
  /** The one that the page had before, if it is still there. */
  preferredSubChatId: z.string().min(1).optional(),
});

/**
 * The first message of a task, with the ids of its draft. `cwd` is the folder of the user's in which the task
 * works, or empty for one of its own.
 */
export const firstTurnSchema = submitMessageSchema.safeExtend({
  /** The page generates this id and reuses it on retries, so that only one task is created. */
  userMessageId: z.uuid(),
  /** The key of a `ListedModel`; the one that the user prefers without it. */
  modelLevel: z.string().min(1).optional(),
  localProjectId: z.string().min(1).optional(),
  /** The workbench package that the user has chosen for the task. */
  vadavorId: z.string().min(1).max(128).optional(),
  /** The task of a campaign that the message carries out. */
  marketingTaskId: z.string().min(1).max(200).optional(),
});

export const firstTurnTargetSchema = z.object({
  subChatId: z.string().min(1),
  userMessageId: z.uuid(),
});

export const conversationSchema = z.object({
  chatId: z.string().min(1),
  subChatId: z.string().min(1),
});

/** Names a task's stopped first message, at the version that the page saw. */
export const stoppedFirstTurnSchema = conversationSchema.extend(restoredFirstTurnSchema.shape);

export type FirstTurnInput = z.infer<typeof firstTurnSchema>;
export type FirstTurnTarget = z.infer<typeof firstTurnTargetSchema>;

export interface SubmittedFirstTurn extends SubmittedMessage {
  chatId: string;
  subChatId: string;
}

/** The state of a task's first message, for a page that missed the reply to its submission. */
export interface FirstTurnState {
  state: 'not_started' | 'queued' | 'starting' | 'accepted' | 'rejected' | 'outcome_unknown';
  /** True when the same message may be sent again. */
  retryable: boolean;
  queueItemId?: string;
  errorCode?: string | null;
  errorMessage?: string | null;
}
