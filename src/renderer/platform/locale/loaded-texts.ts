import { atom, getDefaultStore } from 'jotai';
import { toTextLanguage, type Catalog, type TextLanguage } from '#shared/locale/texts.ts';
import type { ApplicationLanguage } from '#shared/locale/languages.ts';
import { languageAtom } from './language.ts';

const catalogs: Record<TextLanguage, () => Promise<{ default: Catalog }>> = {
  en: () => import('./catalogs/en.ts'),
  zh: () => import('./catalogs/zh.ts'),
};

/** The texts that the page shows now. After a change of language, they stay until the new ones arrive. */
export const loadedTextsAtom = atom<{ language: ApplicationLanguage; catalog: Catalog }>({
  language: 'en',
  catalog: {},
});

/** Loads the texts of the interface language, now and whenever it changes. Resolves after the first load. */
export function followTexts(): Promise<void> {
  const store = getDefaultStore();
  const load = async (): Promise<void> => {
    const language = store.get(languageAtom);
    const { default: catalog } = await catalogs[toTextLanguage(language)]();
    // The user may have chosen another language during the download.
    if (language === store.get(languageAtom)) store.set(loadedTextsAtom, { language, catalog });
  };
  store.sub(languageAtom, () => void load());
  return load();
}
