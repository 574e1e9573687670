import type { MarketCategory } from '#shared/mcp/market.ts';
import { findExactLanguageDisplayName } from '#shared/skill-hub/display-name.ts';

/** Returns a category's name in the language of the interface, or its code. */
export function describeCategory(
  { code, displayNameI18n }: MarketCategory,
  language: string,
): string {
  return (
    findExactLanguageDisplayName(displayNameI18n, language) ??
    lookupLocalizedCategoryLabel(displayNameI18n, language) ??
    code
  );
}

const hongKong = ['zh-HK', 'zh-MO', 'zh-Hant-HK', 'zh-Hant-MO'];
const taiwan = ['zh-TW', 'zh-Hant', 'zh-Hant-TW'];
const simplified = ['zh-CN', 'zh-Hans', 'zh-Hans-CN', 'zh', 'zh-SG'];

const simplifiedTag = /^zh(?:$|-(?:cn|sg|my|hans)(?:-|$))/i;
const traditionalTag = /^zh-(?:tw|hk|mo|hant)(?:-|$)/i;

/** Returns the label in the language or, if it is missing, in the closest one. */
export function lookupLocalizedCategoryLabel(
  labels: Readonly<Record<string, string>>,
  language: string,
): string | undefined {
  const first = (tags: readonly string[]): string | undefined =>
    tags.map((tag) => labels[tag]).find(Boolean);
  if (labels[language]) return labels[language];
  if (simplifiedTag.test(language)) return first(simplified);
  if (traditionalTag.test(language)) {
    const isHongKong = /-(?:hk|mo)(?:-|$)/.test(language.toLowerCase());
    return first(isHongKong ? [...hongKong, ...taiwan] : [...taiwan, ...hongKong]);
  }
  const [base = language] = language.split('-');
  const related = Object.keys(labels)
    .filter((tag) => tag.startsWith(`${base}-`))
    .toSorted();
  return first([base, ...related]);
}
