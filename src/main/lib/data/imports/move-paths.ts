import { isRecord } from '#shared/json.ts';

const windowsRoot = /^(?:[a-z]:|\\\\)/i;
/** A longer path or another name would go on with one of these. */
const notInName = String.raw`(?<![\w.-])`;
const nameEnd = String.raw`(?![\w-]|\.\w)`;

/**
 * Returns a function that replaces a folder's path by a new one, in a text or in all texts of a value. Paths below the folder
 * move with it, and names that only begin like it stay.
 */
export function createPathMover(from: string, to: string): <Value>(value: Value) => Value {
  const forms = [...new Set([from, from.replaceAll('\\', '/')])].map((form) =>
    form.replaceAll(/[$()*+.?[\\\]^{|}]/g, String.raw`\$&`),
  );
  const isWindows = windowsRoot.test(from);
  const rest = String.raw`((?:[\\/][^\s"'<>|]*)?)`;
  const pattern = new RegExp(
    `${notInName}(?:${forms.join('|')})${nameEnd}${rest}`,
    isWindows ? 'gi' : 'g',
  );
  // A path may come from another system than this one.
  const needsSlashes = isWindows && !windowsRoot.test(to);
  const replace = (_found: string, below: string): string =>
    to + (needsSlashes ? below.replaceAll('\\', '/') : below);
  const move = (value: unknown): unknown => {
    if (typeof value === 'string') return value.replaceAll(pattern, replace);
    if (Array.isArray(value)) return value.map(move);
    if (!isRecord(value)) return value;
    return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, move(item)]));
  };
  return <Value>(value: Value) => move(value) as Value;
}
