import { createHash, type Hash } from 'node:crypto';
import { types } from 'node:util';
import { jsonStringChunks } from '#shared/json.ts';

const minChunkLength = 16 * 1024;

/** Returns the SHA-256 of the value's compact JSON text. Unlike in `canonicalJsonDigest`, key order counts. */
export function jsonDigest(value: unknown): string {
  return updateJsonHash(createHash('sha256'), value).digest('hex');
}

export function updateJsonHash(hash: Hash, value: unknown): Hash {
  for (const chunk of jsonChunks(value)) hash.update(chunk);
  return hash;
}

/** Yields the text of `JSON.stringify(value)` in pieces, without holding all of it in memory. */
export function* jsonChunks(value: unknown): Generator<string> {
  const root = prepare(value, '');
  if (!hasJsonForm(root)) throw new TypeError('JSON value is not serializable');
  let chunk = '';
  for (const token of valueTokens(root, new Set())) {
    chunk += token;
    if (chunk.length < minChunkLength) continue;
    yield chunk;
    chunk = '';
  }
  if (chunk) yield chunk;
}

function* valueTokens(value: unknown, ancestors: Set<object>): Generator<string> {
  if (typeof value === 'string') {
    yield* jsonStringChunks(value);
  } else if (typeof value !== 'object' || value === null) {
    yield JSON.stringify(value);
  } else {
    if (ancestors.has(value)) throw new TypeError('Converting circular structure to JSON');
    ancestors.add(value);
    yield* Array.isArray(value) ? arrayTokens(value, ancestors) : objectTokens(value, ancestors);
    ancestors.delete(value);
  }
}

function* arrayTokens(array: unknown[], ancestors: Set<object>): Generator<string> {
  yield '[';
  for (const [index, element] of array.entries()) {
    if (index > 0) yield ',';
    const item = prepare(element, String(index));
    yield* valueTokens(hasJsonForm(item) ? item : null, ancestors);
  }
  yield ']';
}

function* objectTokens(object: object, ancestors: Set<object>): Generator<string> {
  yield '{';
  let separator = '';
  for (const key of Object.keys(object)) {
    const member = prepare(Reflect.get(object, key), key);
    if (!hasJsonForm(member)) continue;
    yield separator;
    yield* jsonStringChunks(key);
    yield ':';
    yield* valueTokens(member, ancestors);
    separator = ',';
  }
  yield '}';
}

/** Applies `toJSON` and unwraps boxed primitives, as the standard encoder does. */
function prepare(value: unknown, key: string): unknown {
  const mayConvert = ['object', 'function', 'bigint'].includes(typeof value);
  const toJSON = mayConvert ? (value as { toJSON?: unknown } | null)?.toJSON : undefined;
  const converted: unknown = typeof toJSON === 'function' ? toJSON.call(value, key) : value;
  const isBoxed = types.isBoxedPrimitive(converted) && !types.isSymbolObject(converted);
  return isBoxed ? (converted as object).valueOf() : converted;
}

function hasJsonForm(value: unknown): boolean {
  return value !== undefined && typeof value !== 'function' && typeof value !== 'symbol';
}
