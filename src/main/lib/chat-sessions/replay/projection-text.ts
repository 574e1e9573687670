import type { MessagePart } from '#shared/messages/parts.ts';

const rebuildMessageBytes = 4096;
const separator = '\n\n';

interface Utf8Prefix {
  text: string;
  bytes: number;
  truncated: boolean;
}

/** Returns the longest start of the text that fits the byte budget. It never splits a character. */
export function utf8Prefix(text: string, budget: number): Utf8Prefix {
  // No UTF-16 code unit takes more than three bytes.
  const buffer = new Uint8Array(Math.max(0, Math.min(budget, text.length * 3)));
  const { read, written } = new TextEncoder().encodeInto(text, buffer);
  return { text: text.slice(0, read), bytes: written, truncated: read < text.length };
}

/** Joins a message's text parts with blank lines, up to the byte budget. */
export function extractProjectionText(
  parts: readonly MessagePart[],
  budget = rebuildMessageBytes,
): Utf8Prefix {
  let text = '';
  let bytes = 0;
  for (const part of parts) {
    if (part.type !== 'text' || part.text.trim() === '') continue;
    const gap = text === '' ? '' : separator;
    if (bytes + gap.length >= budget) return { text, bytes, truncated: true };
    const prefix = utf8Prefix(part.text, budget - bytes - gap.length);
    text += gap + prefix.text;
    bytes += gap.length + prefix.bytes;
    if (prefix.truncated) return { text, bytes, truncated: true };
  }
  return { text, bytes, truncated: false };
}
