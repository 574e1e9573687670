import * as z from 'zod';
import type { SubmittedMessage } from '../chat-session/submit-message.ts';
import { submitMessageSchema } from '../chat-session/submit-message.ts';

/** A new task before its first message. The task will have these ids. */
export interface SessionDraft {
  chatId: string;
  subChatId: string;
  /** "creating" while its first message is on its way, "discarding" until what was gathered for it is gone. */
  status: 'draft' | 'creating' | 'created' | 'discarding';
  /** The window that prepares it. No other one can use it. */
  windowStorageId: string;
}

export const sessionDraftRequestSchema = z.object({
  /** Another one than before: the user begins something new beside what they have prepared. */
  forceNew: z.boolean().optional(),
  /** The one that the page had before, if it is still there. */
  preferredSubChatId: z.string().min(1).optional(),
});

/**
 * The first message of a task, with the ids of its draft. `cwd` is the folder of the user's in which the task
 * works, or empty for one of its own.
 */
export const firstTurnSchema = submitMessageSchema.safeExtend({
  /** Made by the page for this message and sent again with each attempt, so that one task comes of it. */
  userMessageId: z.uuid(),
  /** The key of a `ListedModel`; the one that the user prefers without it. */
  modelLevel: z.string().min(1).optional(),
  localProjectId: z.string().min(1).optional(),
});

export const firstTurnTargetSchema = z.object({
  subChatId: z.string().min(1),
  userMessageId: z.uuid(),
});

export type FirstTurnInput = z.infer<typeof firstTurnSchema>;
export type FirstTurnTarget = z.infer<typeof firstTurnTargetSchema>;

export interface SubmittedFirstTurn extends SubmittedMessage {
  chatId: string;
  subChatId: string;
}

/** What became of a first message whose answer the page has missed. */
export interface FirstTurnState {
  state: 'not_started' | 'queued' | 'starting' | 'accepted' | 'rejected' | 'outcome_unknown';
  /** Sending the same message again makes sense. */
  retryable: boolean;
  errorCode?: string | null;
  errorMessage?: string | null;
}
