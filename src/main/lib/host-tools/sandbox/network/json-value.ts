const maxDepth = 64;

/** Returns whether the value is plain JSON. `path` holds the lists and records that contain it. */
export function isJsonValueAtDepth(
  value: unknown,
  depth: number,
  path: readonly object[],
): boolean {
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return true;
  if (typeof value === 'number') return Number.isFinite(value);
  if (typeof value !== 'object' || depth >= maxDepth || path.includes(value)) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  if (!Array.isArray(value) && prototype !== Object.prototype && prototype !== null) return false;
  const inner = [...path, value];
  return Object.values(value).every((child) => isJsonValueAtDepth(child, depth + 1, inner));
}
