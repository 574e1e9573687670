export type JsonValue =
  | null
  | boolean
  | number
  | string
  | JsonValue[]
  | { [key: string]: JsonValue };

export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** Tests for a record that is no instance of a class, such as an object literal or parsed JSON. */
export function isPlainRecord(value: unknown): value is Record<string, unknown> {
  if (!isRecord(value)) return false;
  let prototype: unknown = Object.getPrototypeOf(value);
  while (typeof prototype === 'object' && prototype !== null) {
    const next: unknown = Object.getPrototypeOf(prototype);
    // The last prototype is that of `Object`, perhaps of another realm.
    if (next !== null && Object.hasOwn(prototype, 'constructor')) return false;
    prototype = next;
  }
  return true;
}

/** Returns the own stored value of a key. Returns undefined for accessors and for hidden and inherited properties. */
export function readDataEntry(value: object, key: string): { value: unknown } | undefined {
  const property = Object.getOwnPropertyDescriptor(value, key);
  return property?.enumerable && 'value' in property ? { value: property.value } : undefined;
}

/** V8 keeps longer strings apart from the others, which makes them slow to allocate. */
const chunkLength = 16 * 1024;

/** Yields the JSON text of a string, or "null", in pieces that each encode at most `length` characters. */
export function* jsonStringChunks(value: string | null, length = chunkLength): Generator<string> {
  if (value === null) {
    yield 'null';
    return;
  }
  yield '"';
  for (let start = 0; start < value.length;) {
    let end = Math.min(start + length, value.length);
    // The halves of a split surrogate pair would be escaped separately.
    if (value.codePointAt(end - 1)! > 0xffff) end -= 1;
    yield JSON.stringify(value.slice(start, end)).slice(1, -1);
    start = end;
  }
  yield '"';
}

/** Returns a text without surrounding white space. Any other value gives an empty text. */
export function toTrimmedText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

/** Returns compact JSON with sorted keys, so that equal values always give equal text. */
export function canonicalJson(value: unknown): string {
  return JSON.stringify(value, (_key, item: unknown) => {
    if (!isRecord(item)) return item;
    return Object.fromEntries(Object.entries(item).toSorted(([a], [b]) => (a < b ? -1 : 1)));
  });
}

/**
 * Returns JSON that every parser accepts. A text that was cut inside an emoji ends in half a character, which
 * strict parsers refuse.
 */
export function toWellFormedJson(value: object): string {
  const json = JSON.stringify(value);
  // Only such halves are escaped this way.
  if (!json.includes(String.raw`\ud`)) return json;
  return json.replaceAll(/\\(?:(ud[89a-f]..)|.)/g, (escape, half?: string) =>
    half ? String.raw`\ufffd` : escape,
  );
}

/** Removes the commas before closing brackets, which JSON does not allow, and adds the brackets missing at the end. */
export function repairJson(json: string): string {
  return closeBrackets(json).replaceAll(/"[^"\\]*(?:\\.[^"\\]*)*"?|,(?=\s*[}\]])/gs, (match) =>
    match === ',' ? '' : match,
  );
}

/** Adds the brackets that are missing at the end. */
export function closeBrackets(json: string): string {
  const missing: string[] = [];
  for (const [token] of json.matchAll(/"[^"\\]*(?:\\.[^"\\]*)*"?|[{}[\]]/gs)) {
    if (token === '{') missing.push('}');
    else if (token === '[') missing.push(']');
    else if (token === missing.at(-1)) missing.pop();
  }
  return json + missing.toReversed().join('');
}

/** Whoever walks data recursively would exhaust the stack if it were nested much deeper. */
const maxDepth = 500;

/** Parses JSON text. Returns undefined if it is invalid or nested too deeply. */
export function parseJson(text: string): unknown {
  try {
    return pruneJson(text) === text ? JSON.parse(text) : undefined;
  } catch {
    return undefined;
  }
}

/** Returns the text with null in the place of what is nested too deeply. */
export function pruneJson(json: string): string {
  // Each level has two brackets.
  if (json.length <= 2 * maxDepth) return json;
  let pruned = '';
  let start = 0;
  let depth = 0;
  let isText = false;
  for (let at = 0; at < json.length; at += 1) {
    const character = json[at];
    if (character === '"') isText = !isText;
    else if (character === '\\') at += 1;
    else if (isText) continue;
    else if (character === '[' || character === '{') {
      if (depth === maxDepth) pruned += `${json.slice(start, at)}null`;
      depth += 1;
    } else if (character === ']' || character === '}') {
      depth -= 1;
      if (depth === maxDepth) start = at + 1;
    }
  }
  return pruned + json.slice(start);
}
