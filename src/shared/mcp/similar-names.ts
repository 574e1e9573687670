const maxSimilar = 3;
const minSimilarity = 0.5;
/** They stand in names such as "mcp__notes__search" and "my-plugin:report". */
const separators = ['__', ':'];
/** Ends a tool name that was altered for the model. */
const digest = /_[\da-f]{8}$/;

/**
 * Returns the full name that a model means by the last part of it, such as "memory_search", in any case. Returns the
 * given name if there is no such name, or more than one.
 */
export function completeName(given: string, names: readonly string[]): string {
  if (names.includes(given)) return given;
  const wanted = given.toLowerCase();
  const matches = names.filter((name) => {
    const full = name.toLowerCase().replace(digest, '');
    return full === wanted || separators.some((separator) => full.endsWith(separator + wanted));
  });
  return matches.length === 1 ? matches[0]! : given;
}

/** Tells a model that there is no such thing, and which ones it may mean. */
export function describeUnknown(
  kind: 'file' | 'skill' | 'tool',
  given: string,
  names: readonly string[],
): string {
  const pairs = listPairs(given);
  const similar = names
    .map((name) => {
      const others = listPairs(name);
      const shared = Array.from(pairs).filter((pair) => others.has(pair));
      // A whole short name, such as "Read" in "read_file", counts as much as a whole given one.
      return { name, similarity: shared.length / Math.min(pairs.size, others.size) };
    })
    .filter(({ similarity }) => similarity >= minSimilarity)
    .sort((a, b) => b.similarity - a.similarity || a.name.length - b.name.length)
    .slice(0, maxSimilar)
    .map(({ name }) => name);
  const hint = similar.length > 0 ? `. Similar names: ${similar.join(', ')}` : '';
  return `There is no ${kind} ${given}${hint}`;
}

function listPairs(name: string): Set<string> {
  const text = name.toLowerCase();
  return new Set(Array.from(text.slice(1), (character, index) => text.charAt(index) + character));
}
