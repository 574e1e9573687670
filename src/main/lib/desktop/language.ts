import { translate, type TextKey } from '#shared/locale/translate.ts';

let interfaceLanguage: string | undefined;

/** The language of the interface; that of the system as long as no page has told. */
export function getLanguage(): string {
  return interfaceLanguage ?? Intl.DateTimeFormat().resolvedOptions().locale;
}

/** Pages know what the user has chosen, and tell it when they start and after each change. */
export function setLanguage(language: string): void {
  interfaceLanguage = language;
}

export function t(key: TextKey, values?: Record<string, string | number>): string {
  return translate(getLanguage(), key, values);
}
