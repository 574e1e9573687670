const maxSimilar = 3;
const minSimilarity = 0.5;
/** Ends what stands before the last part of names such as "mcp__notes__search" and "my-plugin:report". */
const partEnd = /^$|(?:__|:)$/;
const wordEnd = /_$/;
/** Ends a tool name that was altered for the model. */
const digest = /_[\da-f]{8}$/;

/** What other programs call the built-in tools, which small models remember better than what they are offered. */
const namesElsewhere: [string, RegExp][] = [
  ['Read', /^(?:read|view|open)_?file$/],
  ['Write', /^(?:write|create|save)_?(?:to_)?file$/],
  ['Edit', /^(?:edit|update|replace_in)_?file$/],
  ['Glob', /^(?:ls|(?:list|find)_?(?:dir|directory|files?|folder))$/],
  ['Grep', /^(?:search_?files?|grep_search|search_file_content)$/],
  [
    'Bash',
    /^(?:shell|terminal|(?:run|execute)_?(?:shell_|terminal_|bash_)?(?:command|cmd|shell))$/,
  ],
  ['Skill', /^(?:use|load|activate)_?skill$/],
];

/**
 * Returns the full name that a model means by the last part of it, such as "memory_search" or "create_event", in any
 * case, or by another program's name for it, such as "read_file". Returns the given name if there is no such name, or more
 * than one.
 */
export function completeName(given: string, names: readonly string[]): string {
  if (names.includes(given)) return given;
  const wanted = given.toLowerCase();
  // A single word, such as "delete", says too little to stand for the end of "calendar_delete_event" and the like.
  const ends = given.includes('_') ? [partEnd, wordEnd] : [partEnd];
  for (const end of ends) {
    const matches = names.filter((name) => {
      const full = name.toLowerCase().replace(digest, '');
      return full.endsWith(wanted) && end.test(full.slice(0, -wanted.length));
    });
    if (matches.length > 0) return matches.length === 1 ? matches[0]! : given;
  }
  const [known] = namesElsewhere.find(([, others]) => others.test(wanted)) ?? [];
  return known && names.includes(known) ? known : given;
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
