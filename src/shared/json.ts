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

/** Parses JSON text. Returns undefined if it is invalid. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
