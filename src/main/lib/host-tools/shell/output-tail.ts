const maxLines = 2000;
const maxBytes = 256 * 1024;

/** The last part of an output that goes on: whole lines and whole characters, as many as fit. */
export function appendTail(
  previous: string,
  chunk: string,
  limits = { maxLines, maxBytes },
): { output: string; truncated: boolean } {
  const lines = (previous + chunk).split(/(?<=\n)/);
  const kept = Buffer.from(lines.slice(-limits.maxLines).join(''));
  let start = Math.max(0, kept.length - limits.maxBytes);
  // In the middle of a character.
  while (start > 0 && (kept[start]! & 0xc0) === 0x80) start += 1;
  const truncated = lines.length > limits.maxLines || start > 0;
  return { output: kept.subarray(start).toString('utf8'), truncated };
}
