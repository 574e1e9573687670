interface ByteRange {
  start: number;
  /** The offset of the last byte, inclusive. */
  end: number;
}

/**
 * Parses a `Range` header for a file of the given size. Returns undefined if the whole file should be sent,
 * which HTTP allows for a malformed header and for several ranges.
 */
export function parseByteRange(
  header: string | null,
  size: number,
): ByteRange | 'unsatisfiable' | undefined {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? [];
  if (!first && !last) return undefined;
  if (first && last && Number(last) < Number(first)) return undefined;
  const start = first ? Number(first) : Math.max(0, size - Number(last));
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1;
  return start < size ? { start, end } : 'unsatisfiable';
}
