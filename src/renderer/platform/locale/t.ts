import { getDefaultStore } from 'jotai';
import type { PageTranslator } from '#shared/locale/page-texts.ts';
import { formatMessage, toTextLanguage } from '#shared/locale/texts.ts';
import { loadedTextsAtom } from './loaded-texts.ts';

/** Returns a text in the language of the interface. Call it while rendering, not at import. */
export const t: PageTranslator = Object.assign(
  (key: string, values?: Record<string, unknown>): string => {
    const { language, catalog } = getDefaultStore().get(loadedTextsAtom);
    return formatMessage(toTextLanguage(language), catalog[key] ?? key, values);
  },
  { has: (key: string) => Object.hasOwn(getDefaultStore().get(loadedTextsAtom).catalog, key) },
);
