import stripAnsi from 'strip-ansi';
import { parseJson } from '#shared/json.ts';

const redacted = '[REDACTED]';
const secretName = String.raw`(?:secret|token|passw(?:or)?d|api[_-]?key|(?:access|private)[_-]?key|credentials?)`;
const secretAssignment = new RegExp(
  String.raw`(${secretName}[\w-]{0,40}["']?[ \t]*[=:][ \t]*)(?:(["']).*?\2|[^\s"']+)`,
  'gi',
);
const secretMember = new RegExp(secretName, 'i');
const binarySampleLength = 8192;
// oxlint-disable-next-line no-control-regex
const controlCharacters = /[\0-\x08\x0b-\x1f\x7f-\x9f]/g;

/** Reads one stream of a command. Anything but a string or bytes counts as empty. */
export function extractText(output: unknown): { text: string; bytes: Buffer; binaryHint: boolean } {
  if (typeof output === 'string')
    return { text: output, bytes: Buffer.from(output), binaryHint: false };
  const bytes = Buffer.from(output instanceof Uint8Array ? output : []);
  const text = bytes.toString();
  return { text, bytes, binaryHint: looksBinary(text) };
}

/** Returns whether more than a tenth of the text's start is undecodable or made of control characters. */
export function looksBinary(text: string): boolean {
  const sample = stripAnsi(text.slice(0, binarySampleLength));
  const readable = cleanOutput(sample.replaceAll('\r', ' ')).replaceAll('\uFFFD', '');
  return readable.length < sample.length * 0.9;
}

export function cleanOutput(text: string): string {
  return stripAnsi(text).replaceAll(/\r\n?/g, '\n').replaceAll(controlCharacters, '');
}

export function redactBasicShellSecrets(text: string): string {
  return text
    .replaceAll(/\b(Bearer|Basic)[ \t]+[\w.~+/=-]+/gi, `$1 ${redacted}`)
    .replaceAll(secretAssignment, `$1$2${redacted}$2`)
    .replaceAll(/\b(?:gh[pousr]_[A-Za-z\d]{16,}\b|sk-[\w-]{16,})/g, redacted)
    .replaceAll(/(https?:\/\/[^\s:/@]+:)[^\s/@]+@/gi, `$1${redacted}@`);
}

/** Returns at most `max` characters: the head, a marker that counts what is left out, and the tail. */
export function boundShellOutputHeadTail(text: string, max: number): string {
  if (!Number.isSafeInteger(max) || max <= 0) return '';
  if (text.length <= max) return text;
  let marker = '\n... [characters omitted] ...\n';
  // The count depends on the marker's length, which depends on the count.
  for (let round = 0; round < 4; round++) {
    if (max <= marker.length) return text.slice(0, max);
    marker = `\n... [${text.length - max + marker.length} characters omitted] ...\n`;
  }
  const room = max - marker.length;
  const head = Math.ceil(room * 0.6);
  return text.slice(0, head) + marker + text.slice(text.length - (room - head));
}

export function compressRepeatedLines(text: string): string {
  const runs: { line: string; count: number }[] = [];
  for (const line of text.split('\n')) {
    const last = runs.at(-1);
    if (last?.line === line) last.count++;
    else runs.push({ line, count: 1 });
  }
  return runs
    .flatMap(({ line, count }) =>
      count > 2 ? [line, `[repeated ${count - 1} more times]`] : Array<string>(count).fill(line),
    )
    .join('\n');
}

/** Returns a JSON object or array in compact form and without its secrets, or undefined for any other text. */
export function toStructuredView(text: string): string | undefined {
  const value = /^\s*[[{]/.test(text) ? parseJson(text) : undefined;
  // Parsing rounds long numbers, which would falsify ids.
  if (value === undefined || /[:,[]\s*-?\d{16}/.test(text)) return undefined;
  try {
    return JSON.stringify(value, (name, member: unknown) => {
      if (typeof member !== 'string') return member;
      return secretMember.test(name) ? redacted : redactBasicShellSecrets(member);
    });
  } catch {
    // The value is nested too deeply.
    return undefined;
  }
}
