import * as z from 'zod/mini';
import type { ErrorCode } from '../errors.ts';

/** What dictation sends: 16-bit samples, the lower byte first. A frame may have any length. */
export const DICTATION_AUDIO = {
  sampleRate: 16_000,
  channels: 1,
  bitDepth: 16,
  frameMs: 100,
} as const;

export const dictationOptionsSchema = z.object({
  /** Chosen by the page, a new one for each dictation. */
  sessionId: z.uuid(),
  /** The spoken language as two letters. Without one, the speech server decides. */
  language: z.optional(z.string().check(z.regex(/^[a-z]{2}$/))),
  /** The input that receives the text, such as "composer" or "quick-pick". */
  source: z.string().check(z.minLength(1), z.maxLength(40)),
  /** The conversation and the text before the cursor. Both help to polish the text. */
  subChatId: z.optional(z.string()),
  textBefore: z.optional(z.string()),
});

export type DictationOptions = z.infer<typeof dictationOptionsSchema>;

export interface DictationResult {
  /** After a time-out, something that the user had asked for is missing: the end of the speech, or the polishing. */
  status: 'completed' | 'timeout' | 'closed';
  /** Whether everything that was said has been recognised. Otherwise the rest can be recognised later. */
  isComplete: boolean;
  /** Why a part is missing, if that is known. */
  errorCode?: ErrorCode;
  text: string;
  /** The text as it was heard. It differs from `text` if that was polished. */
  rawText: string;
}

export const dictationErrorCodes = [
  /** The user has named no speech server. */
  'SPEECH_SERVER_MISSING',
  'SPEECH_SERVER_UNREACHABLE',
  /** The speech server does not accept the key. */
  'SPEECH_SERVER_REFUSED',
  /** The speech server cannot transcribe what it was sent. */
  'SPEECH_SERVER_FAILED',
  /** Another dictation is running. */
  'VOICE_SESSION_BUSY',
] as const;
export type DictationErrorCode = (typeof dictationErrorCodes)[number];
