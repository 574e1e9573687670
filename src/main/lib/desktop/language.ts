import { createTranslator } from '#shared/locale/translate.ts';

let interfaceLanguage: string | undefined;

/** Returns the interface language, or the system's until a page has reported the user's choice. */
export function getLanguage(): string {
  return interfaceLanguage ?? Intl.DateTimeFormat().resolvedOptions().locale;
}

/** Records the user's language. Pages report it when they start and after each change. */
export function setLanguage(language: string): void {
  interfaceLanguage = language;
}

/** Returns a text in the language of the interface. */
export const t = createTranslator(getLanguage);
