import type { CatalogEntry } from './tool-catalog.ts';

/** Limits the answer when no tool matches every word. */
const maxPartialMatches = 20;

/**
 * Returns the tools whose name or description matches every word of `query`, with matches in the name first. If
 * there are none, returns those that match the most words.
 */
export function searchTools(entries: readonly CatalogEntry[], query: string): CatalogEntry[] {
  const words = splitWords(query);
  const ranked = entries
    .map((entry) => {
      const { adaptorToolName, upstreamName, tool } = entry;
      const name = [adaptorToolName, upstreamName, tool.name, tool.title ?? ''].join(' ');
      const matches = countMatches(words, `${name} ${tool.description ?? ''}`);
      return { entry, matches, nameMatches: countMatches(words, name) };
    })
    .sort((a, b) => b.matches - a.matches || b.nameMatches - a.nameMatches);
  const complete = ranked.filter(({ matches }) => matches === words.length);
  const partial = ranked.filter(({ matches }) => matches > 0).slice(0, maxPartialMatches);
  return (complete.length > 0 ? complete : partial).map(({ entry }) => entry);
}

export function matchesAnyWord(query: string, text: string): boolean {
  return countMatches(splitWords(query), text) > 0;
}

function countMatches(words: readonly string[], text: string): number {
  const textWords = splitWords(text);
  const lowerCase = text.toLowerCase();
  return words.filter((word) =>
    // A very short word would occur inside almost any other. Chinese has no spaces to split at.
    /^[a-z\d]{1,3}$/.test(word)
      ? textWords.some((other) => other.startsWith(word))
      : lowerCase.includes(word),
  ).length;
}

function splitWords(text: string): string[] {
  const spaced = text.replaceAll(/(\p{Ll})(\p{Lu})/gu, '$1 $2');
  return spaced.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
}
