import { entryTexts } from '#shared/locale/texts/entry.ts';
import { getLocalizedDisplayName, normalizeLocale } from '#shared/profile/product.ts';

type EntryLanguage = 'zh-HK' | 'zh-TW' | 'zh' | 'ja' | 'pt-BR' | 'en';
type TextTable = Readonly<Record<string, Partial<Record<EntryLanguage, string>>>>;

const languagePatterns: [RegExp, EntryLanguage][] = [
  [/^zh-(?:hant-)?(?:hk|mo)(?:-|$)/, 'zh-HK'],
  [/^zh-(?:hant|tw)(?:-|$)/, 'zh-TW'],
  [/^zh(?:-|$)/, 'zh'],
  [/^ja(?:-|$)/, 'ja'],
  [/^pt(?:-|$)/, 'pt-BR'],
];

const ENTRY_LANGUAGE_FALLBACKS: Partial<Record<EntryLanguage, EntryLanguage[]>> = {
  'zh-TW': ['zh'],
  'zh-HK': ['zh-TW', 'zh'],
};

/** Returns the language of the system. The user's own choice is in the database, which is not open yet. */
export function getEntryLanguage(
  locale = Intl.DateTimeFormat().resolvedOptions().locale,
): EntryLanguage {
  const tag = normalizeLocale(locale);
  return languagePatterns.find(([pattern]) => pattern.test(tag))?.[1] ?? 'en';
}

export function getEntryProductName(language = getEntryLanguage()): string {
  return getLocalizedDisplayName([language]);
}

/** Returns a start-up text in the closest available language, or the key if no language has it. */
export function entryText(
  key: keyof typeof entryTexts,
  params: Readonly<Record<string, string | number>> = {},
  language = getEntryLanguage(),
  texts: TextTable = entryTexts,
): string {
  const candidates = [language, ...(ENTRY_LANGUAGE_FALLBACKS[language] ?? []), 'en' as const];
  const text = candidates.map((candidate) => texts[key]?.[candidate]).find(Boolean) ?? key;
  return text.replaceAll(/\{(\w+)\}/g, (whole, name: string) => String(params[name] ?? whole));
}
