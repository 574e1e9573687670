import * as z from 'zod';

export const submissionDecisionSchema = z.enum(['cancel', 'plain', 'encrypt']);
export const resultDecisionSchema = z.enum(['protected', 'plain', 'deny']);

export type SubmissionDecision = z.infer<typeof submissionDecisionSchema>;
export type ResultDecision = z.infer<typeof resultDecisionSchema>;

/** Describes content that is held until the user decides. It never contains a secret. */
export interface SensitiveCheck {
  token: string;
  subChatId: string;
  source: 'message_send' | 'tool_result';
  /** The number of findings. It is 0 if the content could not be checked. */
  count: number;
  /** The text around the first finding, with every finding masked. */
  preview: string;
  canProtect: boolean;
}

export interface PendingSubmission extends SensitiveCheck {
  submissionId: string;
  /** "local" for the desktop composer, otherwise the source of the turn. */
  origin: string;
}

/** The final state of a held message. The id of the submission is also that of the message. */
export interface SettledSubmission extends Pick<
  PendingSubmission,
  'subChatId' | 'submissionId' | 'token' | 'origin' | 'preview' | 'count'
> {
  status: 'cancelled' | 'resolved';
  decision: SubmissionDecision;
  source: 'user' | 'timeout' | 'system';
}

export type SensitivePendingEvent =
  | { type: 'registered'; subChatId: string; snapshot: PendingSubmission }
  | ({ type: 'settled' } & SettledSubmission);

const prefix = 'NKSECRET';

/** Begins every surrogate, the placeholder that stands for a protected secret. */
export const surrogatePrefix = `${prefix}:`;

/** Matches a surrogate, also in its URI encoding. */
export const surrogatePattern = /NKSECRET(?::|%3A)[a-z0-9-]{1,32}(?::|%3A)[0-9a-f]{24}/g;

export function mentionsSurrogate(text: string): boolean {
  return text.includes(surrogatePrefix) || text.includes(`${prefix}%3A`);
}
