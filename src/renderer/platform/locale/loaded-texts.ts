import { atom, getDefaultStore } from 'jotai';
import type { ApplicationLanguage } from '#shared/locale/languages.ts';
import { type Catalog, type TextLanguage, toTextLanguage } from '#shared/locale/texts.ts';
import { languageAtom } from './language.ts';

/** Loads the texts of a page or a screen, which have a file for each language. */
export type TextFiles = Record<TextLanguage, () => Promise<{ default: Catalog }>>;

const pageFiles: TextFiles = {
  en: () => import('./catalogs/en.ts'),
  zh: () => import('./catalogs/zh.ts'),
};

const wanted = new Set([pageFiles]);

/** The texts that the page shows now. After a change of language, they stay until the new ones arrive. */
export const loadedTextsAtom = atom<{ language: ApplicationLanguage; catalog: Catalog }>({
  language: 'en',
  catalog: {},
});

async function loadTexts(): Promise<void> {
  const store = getDefaultStore();
  const language = store.get(languageAtom);
  const loaded = await Promise.all([...wanted].map((files) => files[toTextLanguage(language)]()));
  if (language !== store.get(languageAtom)) return loadTexts();
  const shown = store.get(loadedTextsAtom);
  // Another screen may have loaded its texts meanwhile.
  const others = shown.language === language ? shown.catalog : {};
  const catalog = Object.assign({}, others, ...loaded.map((file) => file.default)) as Catalog;
  store.set(loadedTextsAtom, { language, catalog });
}

/** Loads the texts of the interface language, now and whenever it changes. Resolves after the first load. */
export function followTexts(): Promise<void> {
  getDefaultStore().sub(languageAtom, () => void loadTexts());
  return loadTexts();
}

/** Adds the texts of a screen, from now on in every language. */
export function loadScreenTexts(files: TextFiles): Promise<void> {
  wanted.add(files);
  return loadTexts();
}
