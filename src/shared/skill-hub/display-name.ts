import { type ApplicationLanguage, detectApplicationLanguage } from '../locale/languages.ts';

/** The keys under which a name may be given, for languages that have texts of their own. */
const nameKeys: Partial<Record<ApplicationLanguage, readonly string[]>> = {
  'zh-TW': ['zh-tw', 'zh-hant'],
  'zh-HK': ['zh-hk', 'zh-tw', 'zh-hant'],
  ja: ['ja', 'ja-jp'],
  'pt-BR': ['pt-br', 'pt'],
};

/** Returns a name in exactly the given language. English and simplified Chinese have fields of their own. */
export function findExactLanguageDisplayName(
  names: Readonly<Record<string, unknown>>,
  language: string,
): string | undefined {
  const normalized = new Map(
    Object.entries(names).map(([key, name]) => [normalizeKey(key), name] as const),
  );
  const keys = nameKeys[detectApplicationLanguage(language)] ?? [];
  return keys
    .map((key) => normalized.get(key))
    .find((name): name is string => typeof name === 'string' && name.trim() !== '');
}

function normalizeKey(key: string): string {
  return key.toLowerCase().replaceAll('_', '-');
}
