import { atom, getDefaultStore } from 'jotai';
import { toTextLanguage, type Catalog, type TextLanguage } from '#shared/locale/texts.ts';
import type { ApplicationLanguage } from '#shared/locale/languages.ts';
import { languageAtom } from './language.ts';

type Catalogs = Record<TextLanguage, () => Promise<{ default: Catalog }>>;

const catalogs: Catalogs = {
  en: () => import('./catalogs/en.ts'),
  zh: () => import('./catalogs/zh.ts'),
};

const lazyCatalogs: Catalogs = {
  en: () => import('./catalogs/lazy-en.ts'),
  zh: () => import('./catalogs/lazy-zh.ts'),
};

const wanted = [catalogs];

/** The texts that the page shows now. After a change of language, they stay until the new ones arrive. */
export const loadedTextsAtom = atom<{ language: ApplicationLanguage; catalog: Catalog }>({
  language: 'en',
  catalog: {},
});

async function loadTexts(): Promise<void> {
  const store = getDefaultStore();
  const language = store.get(languageAtom);
  const loaded = await Promise.all(wanted.map((each) => each[toTextLanguage(language)]()));
  // A later call loads another language or more texts.
  if (language !== store.get(languageAtom) || loaded.length < wanted.length) return;
  const catalog = Object.assign({}, ...loaded.map((module) => module.default)) as Catalog;
  store.set(loadedTextsAtom, { language, catalog });
}

/** Loads the texts of the interface language, now and whenever it changes. Resolves after the first load. */
export function followTexts(): Promise<void> {
  getDefaultStore().sub(languageAtom, () => void loadTexts());
  return loadTexts();
}

/** Adds the texts that only a few screens need, from now on in every language. */
export function loadLazyTexts(): Promise<void> {
  if (!wanted.includes(lazyCatalogs)) wanted.push(lazyCatalogs);
  return loadTexts();
}
