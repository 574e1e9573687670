import * as z from 'zod';

export const suggestionScopeSchema = z.object({
  chatId: z.string().min(1),
  subChatId: z.string().min(1),
});

/** The view that a page had when the user started to type. */
export const observedSuggestionViewSchema = suggestionScopeSchema.extend({
  mainEpoch: z.string(),
  inputRevision: z.int().nonnegative(),
  canonicalSourceTurnId: z.string().optional(),
  diagnosticReason: z.string().max(96).optional(),
});

export type SuggestionScope = z.infer<typeof suggestionScopeSchema>;
export type ObservedSuggestionView = z.infer<typeof observedSuggestionViewSchema>;

/** Identifies one job, and everything that must stay the same for its result to count. */
export interface SuggestionToken extends SuggestionScope {
  /** Changes with every run of the main process. */
  mainEpoch: string;
  /** Grows each time the input is fenced. */
  inputRevision: number;
  jobId: string;
  /** The id of the answer that the suggestion follows. */
  canonicalSourceTurnId: string;
  sourceInputId: string;
  parentProductSessionId: string;
  parentBillingTurnId: string;
}

export interface SuggestionSnapshot extends SuggestionToken {
  suggestionId: string;
  text: string;
  createdAt: number;
}

export interface SuggestionView extends Omit<ObservedSuggestionView, 'diagnosticReason'> {
  suggestion: SuggestionSnapshot | null;
  /** Set while a stored suggestion exists that may not be shown yet. */
  displayPaused?: true;
}
