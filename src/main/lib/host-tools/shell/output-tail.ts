const maxLines = 2000;
const maxBytes = 256 * 1024;

/** Appends a chunk and keeps only the end of the output, within the line and byte limits. */
export function appendTail(
  previous: string,
  chunk: string,
  limits = { maxLines, maxBytes },
): { output: string; truncated: boolean } {
  const lines = (previous + chunk).split(/(?<=\n)/);
  const kept = Buffer.from(lines.slice(-limits.maxLines).join(''));
  let start = Math.max(0, kept.length - limits.maxBytes);
  // Skips UTF-8 continuation bytes, so that the tail starts on a character boundary.
  while (start > 0 && (kept[start]! & 0xc0) === 0x80) start += 1;
  const truncated = lines.length > limits.maxLines || start > 0;
  return { output: kept.subarray(start).toString('utf8'), truncated };
}
