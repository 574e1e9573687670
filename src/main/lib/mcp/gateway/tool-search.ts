import type { CatalogEntry } from './tool-catalog.ts';

/** Limits the answer when no tool matches every word. */
const maxPartialMatches = 20;

/** They occur in any request, and in the description of any tool. */
const fillerWords = new Set(
  [
    'a about an and any are at be by can for from how i in into is it me my of on or our please some that the their this',
    'to tool tools want what which with you your',
    'am auf aus bei bitte das dem den der des die ein eine einem einen einer eines für ich im ist mein meine meinem',
    'meinen meiner mich mir mit oder und vom von was welche wie zu zum zur',
    '一个 一下 个 了 从 什么 到 吧 和 在 对 工具 帮 帮我 怎么 想 我 我的 把 是 来 用 的 给 要 请 这 这个 那 那个',
  ].flatMap((words) => words.split(' ')),
);

const chineseWords = new Intl.Segmenter('zh', { granularity: 'word' });

/**
 * Returns the tools whose name or description matches every word of `query`, with matches in the name first. If
 * there are none, returns those that match more words than occur in no tool at all. So "convert currency" does not
 * find a tool that converts something else, and "delete contact" finds one that removes contacts.
 */
export function searchTools(entries: readonly CatalogEntry[], query: string): CatalogEntry[] {
  const words = readQuery(query);
  const ranked = entries
    .map((entry) => {
      const { adaptorToolName, upstreamName, tool } = entry;
      const name = [adaptorToolName, upstreamName, tool.name, tool.title ?? ''].join(' ');
      const matches = findMatches(words, `${name} ${tool.description ?? ''}`);
      return { entry, matches, nameMatches: findMatches(words, name).length };
    })
    .sort((a, b) => b.matches.length - a.matches.length || b.nameMatches - a.nameMatches);
  const known = new Set(ranked.flatMap(({ matches }) => matches));
  const unknownCount = words.length - known.size;
  const complete = ranked.filter(({ matches }) => matches.length === words.length);
  const partial = ranked.filter(({ matches }) => matches.length > unknownCount);
  const found = complete.length > 0 ? complete : partial.slice(0, maxPartialMatches);
  return found.map(({ entry }) => entry);
}

export function matchesAnyWord(query: string, text: string): boolean {
  return findMatches(readQuery(query), text).length > 0;
}

function findMatches(words: readonly string[], text: string): string[] {
  const textWords = splitWords(text);
  const lowerCase = text.toLowerCase();
  return words.filter((word) =>
    // A very short word would occur inside almost any other. Chinese has no spaces to split at.
    /^[a-z\d]{1,3}$/.test(word)
      ? textWords.some((other) => other.startsWith(word))
      : lowerCase.includes(word),
  );
}

/** Returns the words that say what is wanted, in the singular. */
function readQuery(query: string): string[] {
  // One word for "email", "e-mail" and "mail" finds all three.
  const words = splitWords(query.replaceAll(/\be-?mail/gi, 'mail')).flatMap((word) =>
    /\p{Script=Han}/u.test(word)
      ? Array.from(chineseWords.segment(word), ({ segment }) => segment)
      : [word],
  );
  const telling = words.filter((word) => !fillerWords.has(word));
  const chosen = telling.length > 0 ? telling : words;
  return [...new Set(chosen.map((word) => word.replace(/(?<=^[a-z]{3,}[^s])s$/, '')))];
}

function splitWords(text: string): string[] {
  const spaced = text.replaceAll(/(\p{Ll})(\p{Lu})/gu, '$1 $2');
  return spaced.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
}
