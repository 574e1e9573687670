import { translate, type TextKey } from '#shared/locale/translate.ts';

/** The language of the interface, that of the system. */
export function getLanguage(): string {
  return Intl.DateTimeFormat().resolvedOptions().locale;
}

export function t(key: TextKey, values?: Record<string, string | number>): string {
  return translate(getLanguage(), key, values);
}
