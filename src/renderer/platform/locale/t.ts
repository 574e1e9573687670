import { getDefaultStore } from 'jotai';
import { translate, type TextKey } from '#shared/locale/translate.ts';
import { languageAtom } from './language.ts';

/** The text in the language of the interface. Call it while drawing, not at import. */
export function t(key: TextKey, values?: Record<string, string | number>): string {
  return translate(getDefaultStore().get(languageAtom), key, values);
}
