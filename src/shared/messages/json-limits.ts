const MAX_NODES = 100_000;
const MAX_DEPTH = 64;

/** How many more nodes and bytes a group of JSON values may use before it counts as oversized. */
export interface JsonBudget {
  nodes: number;
  /** The remaining bytes of UTF-8 text. */
  bytes: number;
}

export function createJsonBudget(bytes = Infinity): JsonBudget {
  return { nodes: MAX_NODES, bytes };
}

export interface JsonFault {
  kind: 'foreign' | 'oversized';
  /** The path from the checked value, such as ".list[2]". */
  path: string;
}

/**
 * Returns why a value is not plain JSON within the budget, or undefined if it is. The work is bounded by the
 * budget.
 */
export function findJsonFault(value: unknown, budget = createJsonBudget()): JsonFault | undefined {
  return walk(value, budget, new Set());
}

function walk(value: unknown, budget: JsonBudget, ancestors: Set<object>): JsonFault | undefined {
  budget.nodes -= 1;
  if (typeof value !== 'object' || value === null) {
    if (!isPlainScalar(value)) return { kind: 'foreign', path: '' };
    budget.bytes -= scalarBytes(value, budget.bytes);
  } else {
    if (ancestors.has(value) || !isPlainContainer(value)) return { kind: 'foreign', path: '' };
    const isList = Array.isArray(value);
    const size = isList ? value.length : Object.keys(value).length;
    budget.bytes -= 2 + Math.max(0, size - 1);
    if (ancestors.size >= MAX_DEPTH || size > budget.nodes) return { kind: 'oversized', path: '' };
    if (!hasOnlyDataMembers(value)) return { kind: 'foreign', path: '' };
    ancestors.add(value);
    for (const [key, member] of isList ? value.entries() : Object.entries(value)) {
      // JSON omits undefined fields of an object, but cannot represent them, or holes, in an array.
      if (!isList && member === undefined) continue;
      if (typeof key === 'string') budget.bytes -= 1 + utf8Length(key);
      const fault = walk(member, budget, ancestors);
      if (fault) return { ...fault, path: (isList ? `[${key}]` : `.${key}`) + fault.path };
    }
    ancestors.delete(value);
  }
  const isWithin = budget.nodes >= 0 && budget.bytes >= 0;
  return isWithin ? undefined : { kind: 'oversized', path: '' };
}

/** Returns whether a value is plain JSON of a bounded size. */
export function isJsonSafeValue(value: unknown): boolean {
  return findJsonFault(value) === undefined;
}

function isPlainScalar(value: unknown): value is null | string | boolean | number {
  return (
    value === null ||
    typeof value === 'string' ||
    typeof value === 'boolean' ||
    Number.isFinite(value)
  );
}

function isPlainContainer(value: object): boolean {
  const prototype: unknown = Object.getPrototypeOf(value);
  if (Array.isArray(value)) return prototype === null || prototype === Array.prototype;
  return prototype === null || prototype === Object.prototype;
}

/** Returns false for holes, getters, symbol keys and hidden members, which JSON would drop or read anew. */
export function hasOnlyDataMembers(value: object): boolean {
  const isList = Array.isArray(value);
  const keys = Reflect.ownKeys(value).filter((key) => !isList || key !== 'length');
  if (isList && keys.length !== value.length) return false;
  return keys.every((key) => {
    const member = Object.getOwnPropertyDescriptor(value, key)!;
    return typeof key === 'string' && member.enumerable && 'value' in member;
  });
}

function scalarBytes(value: null | string | boolean | number, left: number): number {
  if (typeof value !== 'string') return String(value).length;
  // A string's length is a lower bound of its size in UTF-8.
  return value.length > left ? value.length : utf8Length(value);
}

const encoder = new TextEncoder();

export function utf8Length(text: string): number {
  return encoder.encode(text).length;
}
