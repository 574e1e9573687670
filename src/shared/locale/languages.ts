export const SUPPORTED_APPLICATION_LANGUAGES = [
  'en',
  'zh',
  'zh-TW',
  'zh-HK',
  'ja',
  'pt-BR',
] as const;

export type ApplicationLanguage = (typeof SUPPORTED_APPLICATION_LANGUAGES)[number];

/** Returns the languages to try, in order, for a text that `language` lacks. */
export function getApplicationLanguageFallbacks(
  language: ApplicationLanguage,
): ApplicationLanguage[] {
  if (language === 'zh-TW') return ['zh-HK', 'zh', 'en'];
  if (language === 'zh-HK') return ['zh-TW', 'zh', 'en'];
  return language === 'en' ? [] : ['en'];
}

/** Returns the supported language that best matches a browser or system language. */
export function detectApplicationLanguage(language: string): ApplicationLanguage {
  const [name, ...rest] = language.toLowerCase().replaceAll('_', '-').split('-');
  if (name === 'ja') return 'ja';
  if (name === 'pt') return 'pt-BR';
  if (name !== 'zh') return 'en';
  if (rest.includes('hk') || rest.includes('mo')) return 'zh-HK';
  return rest.includes('tw') || rest.includes('hant') ? 'zh-TW' : 'zh';
}
