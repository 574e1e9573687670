import { KibuyQueryError } from './errors.ts';

/** The part of the user's message that accompanies a request. */
export interface PreparedQuery {
  query: string;
  /** The lengths in UTF-8 of the whole message and of `query`. */
  sourceBytes: number;
  forwardedBytes: number;
}

const maxSourceBytes = 1024 * 1024;
const maxForwardedBytes = 2048;
const illegalControl = /(?![\t\n\r])\p{Cc}/u;

/** Cuts the message at a character boundary so that it fits into a header. */
export function prepareKibuyQuery(query: unknown): PreparedQuery {
  if (typeof query !== 'string') throw new KibuyQueryError('KIBUY_QUERY_INVALID');
  const sourceBytes = Buffer.byteLength(query);
  if (sourceBytes > maxSourceBytes) throw new KibuyQueryError('KIBUY_QUERY_TOO_LARGE');
  if (!isWellFormed(query) || illegalControl.test(query)) {
    throw new KibuyQueryError('KIBUY_QUERY_INVALID');
  }
  if (sourceBytes <= maxForwardedBytes) return { query, sourceBytes, forwardedBytes: sourceBytes };
  let prefix = '';
  let forwardedBytes = 0;
  for (const character of query) {
    const length = Buffer.byteLength(character);
    if (forwardedBytes + length > maxForwardedBytes) break;
    prefix += character;
    forwardedBytes += length;
  }
  if (!prefix.trim()) throw new KibuyQueryError('KIBUY_QUERY_PREFIX_EMPTY');
  return { query: prefix, sourceBytes, forwardedBytes };
}

/** Returns false if the text has lone surrogates, which cannot be sent. */
export function isWellFormed(text: string): boolean {
  return Buffer.from(text).toString() === text;
}
