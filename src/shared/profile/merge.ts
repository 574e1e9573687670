import { isRecord } from '../json.ts';

/** Returns the base itself if there is no override, and a merged copy otherwise. */
export function mergeRuntime<Runtime extends object>(
  base: Runtime,
  override: object | null | undefined,
): Runtime {
  return override ? mergeObjects(base, override) : base;
}

/**
 * Merges records key by key. Any other value, including a list, replaces the base value, and undefined is
 * skipped. Neither argument is modified.
 */
export function mergeObjects<Base extends object>(base: Base, override: object): Base {
  const merged = { ...base } as Record<string, unknown>;
  for (const [key, value] of Object.entries(override)) {
    if (value === undefined) continue;
    const current = merged[key];
    merged[key] = isRecord(current) && isRecord(value) ? mergeObjects(current, value) : value;
  }
  return merged as Base;
}

export function deepFreeze<Value>(value: Value): Value {
  if (typeof value !== 'object' || value === null || Object.isFrozen(value)) return value;
  Object.freeze(value);
  for (const child of Object.values(value)) deepFreeze(child);
  return value;
}
