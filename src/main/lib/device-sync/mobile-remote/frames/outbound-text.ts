/** Longer texts are cut in the middle before they leave the computer. Lengths are in UTF-16 units. */
export const OUTBOUND_TEXT_LIMIT = 32 * 1024;

export const TRUNCATION_MARKER_PREFIX = '⟨truncated ';
export const TRUNCATION_MARKER_SUFFIX = ' characters⟩';
const truncationMarker = /⟨truncated (\d+) characters⟩/;

/** The size of one piece of a long answer, so that another device can show it piece by piece. */
export const OUTBOUND_TEXT_CHUNK_BYTES = 16 * 1024;

export function holdsTruncationMarker(text: string): boolean {
  return truncationMarker.test(text);
}

/** Cuts the middle out of a text that is longer than `limit`, and says there how much is missing. */
export function truncateForOutbound(text: string, limit = OUTBOUND_TEXT_LIMIT): string {
  if (text.length <= limit) return text;
  const markerLength =
    TRUNCATION_MARKER_PREFIX.length +
    String(originalLength(text)).length +
    TRUNCATION_MARKER_SUFFIX.length;
  const kept = Math.max(0, limit - markerLength);
  let headEnd = Math.floor(kept / 2);
  let tailStart = text.length - (kept - headEnd);
  if (/[\ud800-\udbff]/.test(text.charAt(headEnd - 1))) headEnd -= 1;
  if (/[\udc00-\udfff]/.test(text.charAt(tailStart))) tailStart += 1;
  return (
    text.slice(0, headEnd) +
    TRUNCATION_MARKER_PREFIX +
    String(originalLength(text.slice(headEnd, tailStart))) +
    TRUNCATION_MARKER_SUFFIX +
    text.slice(tailStart)
  );
}

/** Counts also what an earlier cut has left out. */
function originalLength(text: string): number {
  const [marker, omitted] = truncationMarker.exec(text) ?? [''];
  return text.length - marker.length + Number(omitted ?? 0);
}

/**
 * Cuts a text before it is redacted. What stands next to the cut is left out too, because the rest of a secret could not
 * be recognised.
 */
export function cutUncleanText(text: string, limit: number): string {
  if (text.length <= limit) return text;
  const half = Math.floor(limit / 2);
  const headEnd = trailingPathRunStart(text.slice(0, half));
  const tailStart = findCleanStart(text, text.length - half);
  return (
    text.slice(0, headEnd) +
    TRUNCATION_MARKER_PREFIX +
    String(tailStart - headEnd) +
    TRUNCATION_MARKER_SUFFIX +
    text.slice(tailStart)
  );
}

/** A private key has fewer lines. */
const maxSkippedWords = 100;

/** Returns the beginning of the first word that goes on with no path or secret, or else the text's length. */
function findCleanStart(text: string, position: number): number {
  const space = /\s+/g;
  space.lastIndex = position;
  for (let count = 0; count < maxSkippedWords && space.test(text); count++) {
    const start = space.lastIndex;
    const before = text.slice(Math.max(0, start - MAX_CARRY_LENGTH), start);
    if (trailingPathRunStart(before) === before.length) return start;
  }
  return text.length;
}

/** Splits a text into pieces of at most `maxBytes` UTF-8 bytes, preferably after a line break. */
export function splitForOutbound(text: string, maxBytes = OUTBOUND_TEXT_CHUNK_BYTES): string[] {
  if (Buffer.byteLength(text) <= maxBytes) return [text];
  const encoder = new TextEncoder();
  const buffer = new Uint8Array(maxBytes);
  const pieces: string[] = [];
  for (let start = 0; start < text.length;) {
    // The encoder stops before the first character that does not fit.
    const { read } = encoder.encodeInto(text.slice(start, start + maxBytes), buffer);
    let length = read || (text.codePointAt(start)! > 0xffff ? 2 : 1);
    if (start + length < text.length) {
      const lineEnd = text.lastIndexOf('\n', start + length - 1) - start + 1;
      if (lineEnd > length / 2) length = lineEnd;
    }
    pieces.push(text.slice(start, start + length));
    start += length;
  }
  return pieces;
}

/** The most text that a redactor holds back. It has room for a private key. */
export const MAX_CARRY_LENGTH = 8 * 1024;

const secretNames =
  'bearer|passw(?:or)?d|secret|(?:api|access)[ _-]?(?:key|token)?|key|token|密[码钥]?';
const pathWord = String.raw`[^\s，。；：！？、]*`;
/**
 * Matches what may be the beginning of a path or of a secret at the end of a text: the last word, with the words that
 * announce a secret. A path may hold characters of any language and a few spaces.
 */
const PATH_RUN_PATTERN = new RegExp(
  [
    '-----BEGIN(?:(?!-----END [A-Z ]*-----)[^])*',
    String.raw`(?<![!-~])(?:[!-~]{0,256}?(?:${secretNames})["']?[ \t]?(?:[:=]|is|[：是为])?[ \t]{0,2})?[!-~]*`,
    String.raw`(?<![!-~])[!-~]{0,256}?[\\/]${pathWord}(?: ${pathWord}){0,2}`,
  ]
    .map((run) => `(?:${run})$`)
    .join('|'),
  'i',
);

/** Returns where the path or secret begins with which the text may end, or else the text's length. */
export function trailingPathRunStart(text: string): number {
  const offset = Math.max(0, text.length - MAX_CARRY_LENGTH);
  return offset + (PATH_RUN_PATTERN.exec(text.slice(offset))?.index ?? text.length - offset);
}

/** Redacts a text that arrives in chunks. It holds back the end of the text until it is known what that will be. */
export class SegmentBodyRedactor {
  readonly #clean: (text: string) => string;
  #carry = '';
  /** The character before the carry, which patterns may look at. */
  #sourceTail = '';

  constructor(clean: (text: string) => string) {
    this.#clean = clean;
  }

  /** Returns the redacted text that can be sent now. */
  push(chunk: string): string {
    if (chunk === '') return '';
    const text = this.#carry + chunk;
    const whole = this.#clean(text);
    let end = Math.max(text.length - MAX_CARRY_LENGTH, trailingPathRunStart(text));
    if (/[\ud800-\udbff]/.test(text.charAt(end - 1))) end -= 1;
    const source = text.slice(0, end);
    const prefix = this.#clean(source);
    if (whole.startsWith(prefix)) {
      this.#carry = text.slice(end);
      this.#sourceTail = /.$/su.exec(source)?.[0] ?? this.#sourceTail;
      return prefix;
    }
    // What is redacted in the prefix depends on the rest, which may still grow.
    const isTooLong = text.length > MAX_CARRY_LENGTH;
    this.#carry = isTooLong ? '' : text;
    if (isTooLong) this.#sourceTail = '';
    return isTooLong ? whole : '';
  }

  /** Returns the redacted rest of the text. */
  flush(): string {
    const [carry, tail] = [this.#carry, this.#sourceTail];
    this.#carry = '';
    this.#sourceTail = '';
    if (carry === '') return '';
    const cleaned = this.#clean(tail + carry);
    return cleaned.startsWith(tail) ? cleaned.slice(tail.length) : cleaned;
  }
}
