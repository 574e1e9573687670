/** Returns the trimmed text, or undefined if there is none. */
export function readText(value: unknown): string | undefined {
  return (typeof value === 'string' && value.trim()) || undefined;
}

/** Returns a whole number of at most `max`, or the fallback if the value is none or is less than `min`. */
export function readCount(
  value: unknown,
  { fallback, min = 0, max }: { fallback: number; min?: number; max: number },
): number {
  const count = typeof value === 'number' ? Math.floor(value) : Number.NaN;
  return count >= min ? Math.min(count, max) : fallback;
}

/** Returns a page number. The first page is 1. */
export function readPage(value: unknown): number {
  return readCount(value, { fallback: 1, min: 1, max: 10_000 });
}
