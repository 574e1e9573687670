import * as z from 'zod/mini';
import { dictationErrorCodes } from './dictation.ts';

/**
 * The socket on which the application sends speech as binary frames, each with whole samples, and gets text. Positions
 * count the bytes of the dictation from its start, over all of its connections.
 */
export const ASR_PATH = '/api/v1/voice/recognition';

/** Parameters of the socket's address. Connections with the same session continue one dictation. */
export const ASR_QUERY = { session: 'session', language: 'language' } as const;

const position = z.int().check(z.nonnegative());

export const dictationClientMessageSchema = z.discriminatedUnion('type', [
  /** Says where the frames begin. Sent only if the service does not know the dictation any more. */
  z.object({ type: z.literal('resume'), position }),
  z.object({ type: z.literal('hotwords'), hotwords: z.array(z.string()) }),
  /** No more speech follows. */
  z.object({ type: z.literal('finish') }),
]);
export type DictationClientMessage = z.infer<typeof dictationClientMessageSchema>;

export const dictationServiceMessageSchema = z.discriminatedUnion('type', [
  /** The first message of each connection. Null starts a dictation; otherwise the speech from `position` on is missing. */
  z.object({ type: z.literal('session'), position: z.nullable(position) }),
  /** The speech before this position will not be asked for again. */
  z.object({ type: z.literal('settled'), position }),
  /** A passage, which begins at `from`. Repeated after a reconnection. */
  z.object({ type: z.literal('result'), from: position, text: z.string(), isFinal: z.boolean() }),
  /** Follows the last result after "finish". */
  z.object({ type: z.literal('done') }),
  z.object({ type: z.literal('error'), code: z.enum(dictationErrorCodes), message: z.string() }),
]);
export type DictationServiceMessage = z.infer<typeof dictationServiceMessageSchema>;

/** Joins passages. Chinese, Japanese and Thai have no spaces between sentences. */
export function joinPassages(passages: readonly string[]): string {
  const unspaced =
    /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}\u3000-\u303F\uFF00-\uFFEF]/u;
  return passages.reduce((text, next) => {
    if (!text || !next) return text || next;
    const last = Array.from(text.slice(-2)).at(-1) ?? '';
    const isUnspaced = unspaced.test(last) && unspaced.test(Array.from(next.slice(0, 2))[0] ?? '');
    return `${text}${isUnspaced ? '' : ' '}${next}`;
  }, '');
}
