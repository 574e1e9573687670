import { escapePattern } from '../vault/replace-strings.ts';

/** Returns a pattern that finds any of the keywords. It holds only literals, so it cannot backtrack far. */
export function compileKeywords(keywords: readonly string[]): RegExp {
  return new RegExp(keywords.map(escapePattern).join('|'), 'gi');
}
