/**
 * Builds the path of a request. Each value becomes one path segment, whatever it contains. Throws for values that
 * would change the path's meaning.
 */
export function graphPath(texts: TemplateStringsArray, ...values: string[]): string {
  return texts.reduce((path, text, index) => path + encodeSegment(values[index - 1] ?? '') + text);
}

export function encodeSegment(value: string): string {
  if (!value.trim() || value === '.' || value === '..') {
    throw new Error(`"${value}" is not the id or name of an item`);
  }
  return encodeURIComponent(value);
}

export type GraphQuery = Record<string, string | number | boolean | undefined>;

/** Appends the parameters that have a value. */
export function withQuery(path: string, query: GraphQuery = {}): string {
  const parameters = Object.entries(query).flatMap(([name, value]) =>
    value === undefined ? [] : [`${name}=${encodeURIComponent(value)}`],
  );
  if (parameters.length === 0) return path;
  return `${path}${path.includes('?') ? '&' : '?'}${parameters.join('&')}`;
}

/** Returns a text literal for a filter. */
export function quote(text: string): string {
  return `'${text.replaceAll("'", "''")}'`;
}
