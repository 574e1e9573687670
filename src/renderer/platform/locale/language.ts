import { atom, getDefaultStore } from 'jotai';
import * as z from 'zod/mini';
import type { Dispose } from '#shared/async/disposable.ts';
import { type ApplicationLanguage, detectApplicationLanguage } from '#shared/locale/languages.ts';
import { storedAtom } from '../storage/page-storage.ts';

/** The fully translated languages, each under its native name. */
export const languageNames = { en: 'English', zh: '简体中文' };

export const languageChoiceAtom = storedAtom('language', z.enum(['system', 'en', 'zh']), 'system');

/** Holds the interface language. A change remounts the page (see `PageRoot`). */
export const languageAtom = atom((get) => {
  const choice = get(languageChoiceAtom);
  return choice === 'system' ? detectApplicationLanguage(navigator.language) : choice;
});

interface LanguageReport {
  language: ApplicationLanguage;
  /** False while the page follows the system. */
  isChosen: boolean;
  /** False if the user has just changed the language. */
  isStart: boolean;
}

/** Keeps the main process informed of the language for its own windows and the agent's texts. */
export function followLanguage(tell: (report: LanguageReport) => void): Dispose {
  const store = getDefaultStore();
  const report = (isStart: boolean): void => {
    const isChosen = store.get(languageChoiceAtom) !== 'system';
    tell({ language: store.get(languageAtom), isChosen, isStart });
  };
  report(true);
  return store.sub(languageChoiceAtom, () => report(false));
}

/** Applies a language that was chosen outside this page. */
export function applyChosenLanguage(language: ApplicationLanguage): void {
  const store = getDefaultStore();
  const choice = language.startsWith('zh') ? 'zh' : 'en';
  if (store.get(languageChoiceAtom) !== choice) store.set(languageChoiceAtom, choice);
}
