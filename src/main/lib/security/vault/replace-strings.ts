import path from 'node:path';
import { isPlainRecord } from '#shared/json.ts';

export type Replacement = readonly [from: string, to: string];

const maxDepth = 100;

/** Returns the forms in which a text may appear: literally, inside a JSON string and inside a URL. */
export function variantsOf(text: string): string[] {
  // The round trip replaces lone surrogates, which the URI encoder refuses.
  return [
    text,
    JSON.stringify(text).slice(1, -1),
    encodeURIComponent(Buffer.from(text).toString()),
  ];
}

/** Pairs each form of `from` with the same form of `to`. */
export function pairVariants(from: string, to: string): Replacement[] {
  const targets = variantsOf(to);
  return variantsOf(from).map((variant, index) => [variant, targets[index]!]);
}

export function escapePattern(text: string): string {
  return text.replaceAll(/[\\^$.*+?()[\]{}|]/g, '\\$&');
}

/** Returns a function that applies all pairs in one pass. At each position the longest, then the first, wins. */
export function createReplacer(pairs: readonly Replacement[]): (text: string) => string {
  const targets = new Map(pairs.toReversed());
  targets.delete('');
  return (text) => {
    // Searching for each literal avoids a pattern, whose size is limited and which the engine would cache.
    const hits: { start: number; from: string }[] = [];
    for (const from of targets.keys()) {
      for (let start = text.indexOf(from); start >= 0; start = text.indexOf(from, start + 1))
        hits.push({ start, from });
    }
    hits.sort((a, b) => a.start - b.start || b.from.length - a.from.length);
    let result = '';
    let position = 0;
    for (const { start, from } of hits) {
      if (start < position) continue;
      result += text.slice(position, start) + targets.get(from)!;
      position = start + from.length;
    }
    return result + text.slice(position);
  };
}

/** Returns a copy of the value with `map` applied to every string and every key. */
export function mapSensitiveStrings<Value>(value: Value, map: (text: string) => string): Value {
  const walk = (item: unknown, depth: number): unknown => {
    if (depth > maxDepth) throw new Error('Sensitive payload nesting exceeded');
    if (typeof item === 'string') return map(item);
    if (Array.isArray(item)) return item.map((element) => walk(element, depth + 1));
    if (!isPlainRecord(item)) return item;
    return Object.fromEntries(
      Object.entries(item).map(([key, member]) => [map(key), walk(member, depth + 1)]),
    );
  };
  return walk(value, 0) as Value;
}

/**
 * Returns the changed copy of a value with the original's file paths in it. Otherwise a secret that is also a folder's
 * name would make them name no file.
 */
export function withFilePathsOf<Value>(original: Value, changed: Value): Value {
  const walk = (from: unknown, to: unknown): unknown => {
    if (Array.isArray(from) && Array.isArray(to)) {
      return to.map((item, index) => walk(from[index], item));
    }
    if (!isPlainRecord(from) || !isPlainRecord(to)) return to;
    const members = Object.entries(from);
    return Object.fromEntries(
      Object.entries(to).map(([key, member], index) => {
        const [name, source] = members[index] ?? [];
        const isFile = name === 'filePath' && typeof source === 'string' && path.isAbsolute(source);
        return [key, isFile ? source : walk(source, member)];
      }),
    );
  };
  return walk(original, changed) as Value;
}

/** Returns the distinct strings and keys of a value. */
export function listStrings(value: unknown): string[] {
  const texts = new Set<string>();
  mapSensitiveStrings(value, (text) => {
    texts.add(text);
    return text;
  });
  return [...texts];
}
