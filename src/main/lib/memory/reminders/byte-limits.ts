/** The shares of a limited text that are kept from its beginning and its end. */
const HEAD_RATIO = 0.7;
const TAIL_RATIO = 0.2;

/** Shortens the text to about `limitBytes` and says where the rest can be read. */
export function trimContent(text: string, path: string, limitBytes: number): string {
  const trimmed = text.trimEnd();
  const totalBytes = Buffer.byteLength(trimmed);
  if (totalBytes <= limitBytes) return trimmed;
  const headBytes = Math.floor(limitBytes * HEAD_RATIO);
  const tailBytes = Math.floor(limitBytes * TAIL_RATIO);
  const marker =
    `[...content truncated (${totalBytes} bytes exceeds ${limitBytes} byte limit, ` +
    `showing first ~${headBytes} + last ~${tailBytes} bytes). ` +
    `Read the full file at "${path}" when you need details from the omitted section...]`;
  return `${takeStart(trimmed, headBytes)}\n\n${marker}\n\n${takeEnd(trimmed, tailBytes)}`;
}

function takeStart(text: string, maxBytes: number): string {
  const bytes = Buffer.from(text);
  let end = Math.min(maxBytes, bytes.length);
  while (isInsideCharacter(bytes[end])) end -= 1;
  return bytes.toString('utf8', 0, end);
}

function takeEnd(text: string, maxBytes: number): string {
  const bytes = Buffer.from(text);
  let start = Math.max(0, bytes.length - maxBytes);
  while (isInsideCharacter(bytes[start])) start += 1;
  return bytes.toString('utf8', start);
}

function isInsideCharacter(byte: number | undefined): boolean {
  return byte !== undefined && (byte & 0xc0) === 0x80;
}
