/**
 * Returns whether `value` survives a JSON round trip unchanged. An array or object may occur only once in it,
 * which also rules out cycles.
 */
export function isJsonData(value: unknown): boolean {
  const seen = new Set<object>();
  // A stack instead of recursion, so that deeply nested input cannot overflow the call stack.
  const pending = [value];
  while (pending.length > 0) {
    const item = pending.pop();
    if (isJsonScalar(item)) continue;
    if (!(isDenseArray(item) || isPlainDataObject(item)) || seen.has(item)) return false;
    seen.add(item);
    for (const child of Object.values(item)) pending.push(child);
  }
  return true;
}

/** Returns whether `value` is a plain object whose only properties are data properties named `keys`. */
export function isExactPlainObject<Key extends string>(
  value: unknown,
  keys: readonly Key[],
): value is Record<Key, unknown> {
  if (!isPlainDataObject(value)) return false;
  return (
    Object.keys(value).length === keys.length && keys.every((key) => Object.hasOwn(value, key))
  );
}

function isJsonScalar(value: unknown): boolean {
  if (typeof value === 'number') return Number.isFinite(value) && !Object.is(value, -0);
  return value === null || typeof value === 'string' || typeof value === 'boolean';
}

function isDenseArray(value: unknown): value is unknown[] {
  if (!Array.isArray(value) || Object.getOwnPropertySymbols(value).length > 0) return false;
  const keys = Object.keys(value);
  return keys.length === value.length && keys.every((key, index) => key === String(index));
}

function isPlainDataObject(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  if (prototype !== Object.prototype && prototype !== null) return false;
  return Reflect.ownKeys(value).every((key) => {
    const property = Object.getOwnPropertyDescriptor(value, key);
    return typeof key === 'string' && property?.enumerable && 'value' in property;
  });
}
