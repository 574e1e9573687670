import { isRecord, type JsonValue } from '#shared/json.ts';

export type ValidationResult<Value> =
  | { valid: true; value: Value }
  /** `path` is a JSON pointer, "" for the root. */
  | { valid: false; path?: string; message?: string };

interface OpenContainer {
  container: object;
  members: readonly unknown[];
  next: number;
}

/**
 * Whoever sends on what an application has sent may walk it recursively. Data that is nested deeper would exhaust the
 * stack there, for example when the user sends a message that a view has added something to.
 */
const maxDepth = 500;

/**
 * Returns the UTF-8 length of a value's compact JSON text, or undefined if the value is not plain JSON data.
 * Stops once the size exceeds `limit`: shared references can make a small message expand without bound.
 */
export function measureJson(value: unknown, limit = Infinity): number | undefined {
  const open: OpenContainer[] = [];
  const ancestors = new Set<object>();
  let bytes = 0;
  let current = value;
  for (;;) {
    if (typeof current === 'object' && current !== null) {
      if (ancestors.has(current) || !isPlainContainer(current)) return undefined;
      const { members, overhead } = inspect(current);
      bytes += overhead;
      ancestors.add(current);
      open.push({ container: current, members, next: 0 });
      if (open.length > maxDepth) return undefined;
    } else {
      const size = scalarBytes(current);
      if (size === undefined) return undefined;
      bytes += size;
    }
    if (bytes > limit) return bytes;
    let top = open.at(-1);
    while (top && top.next === top.members.length) {
      ancestors.delete(top.container);
      open.pop();
      top = open.at(-1);
    }
    if (!top) return bytes;
    current = top.members[top.next++];
  }
}

/** Returns a container's members, and the bytes of its brackets, commas and keys. */
function inspect(container: object): { members: readonly unknown[]; overhead: number } {
  if (Array.isArray(container)) {
    return { members: container, overhead: 2 + Math.max(0, container.length - 1) };
  }
  // JSON omits undefined members of an object.
  const entries = Object.entries(container).filter(([, member]) => member !== undefined);
  const keys = entries.reduce((sum, [key]) => sum + stringBytes(key) + 1, 0);
  return {
    members: entries.map(([, member]) => member as unknown),
    overhead: 2 + Math.max(0, entries.length - 1) + keys,
  };
}

function isPlainContainer(value: object): boolean {
  const prototype: unknown = Object.getPrototypeOf(value);
  if (Array.isArray(value)) return prototype === Array.prototype;
  return prototype === null || prototype === Object.prototype;
}

function scalarBytes(value: unknown): number | undefined {
  if (value === null) return 4;
  if (typeof value === 'string') return stringBytes(value);
  if (typeof value === 'boolean') return value ? 4 : 5;
  if (typeof value === 'number' && Number.isFinite(value)) return String(value).length;
  return undefined;
}

/** Returns the UTF-8 length of a string's JSON text, including the quotes. */
export function stringBytes(text: string): number {
  let bytes = 2;
  for (let index = 0; index < text.length; index += 1) {
    const unit = text.charCodeAt(index);
    if (unit < 0x80) bytes += asciiBytes(unit);
    else if (unit < 0x800) bytes += 2;
    else if (unit < 0xd800 || unit > 0xdfff) bytes += 3;
    else if (isSurrogatePair(unit, text.charCodeAt(index + 1))) {
      bytes += 4;
      index += 1;
    } else bytes += 6; // JSON escapes a lone surrogate.
  }
  return bytes;
}

const shortEscapes = new Set(Array.from('"\\\b\t\n\f\r', (character) => character.charCodeAt(0)));

function asciiBytes(unit: number): number {
  if (unit > 0x22 && unit !== 0x5c) return 1;
  if (shortEscapes.has(unit)) return 2;
  return unit < 0x20 ? 6 : 1;
}

function isSurrogatePair(high: number, low: number): boolean {
  return high < 0xdc00 && low >= 0xdc00 && low <= 0xdfff;
}

/** Returns a deep copy of plain JSON data. Throws if the value cannot be written as JSON. */
export function copyJson<Value>(value: Value): Value {
  return JSON.parse(JSON.stringify(value)) as Value;
}

/** Returns a copy of the value if it is plain JSON data. */
export function validateJson(value: unknown): ValidationResult<JsonValue> {
  try {
    if (measureJson(value) !== undefined)
      return { valid: true, value: copyJson(value) as JsonValue };
  } catch {
    // A member could not be read, or the value is nested too deeply to copy.
  }
  return { valid: false, path: '', message: 'Expected JSON data' };
}

export function hasOnlyKeys(value: object, keys: readonly string[]): boolean {
  return Object.keys(value).every((key) => keys.includes(key));
}

/** Returns whether a value is an object with exactly the given keys. */
export function hasExactKeys(
  value: unknown,
  keys: readonly string[],
): value is Record<string, unknown> {
  return isRecord(value) && Object.keys(value).length === keys.length && hasOnlyKeys(value, keys);
}

export function isSafeInteger(value: unknown, minimum: number): value is number {
  return Number.isSafeInteger(value) && (value as number) >= minimum;
}
