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

/** Keeps the main process informed of the language for its own windows and the agent's texts. */
export function followLanguage(
  tell: (language: ApplicationLanguage, isChosen: boolean) => void,
): Dispose {
  const store = getDefaultStore();
  const report = (): void =>
    tell(store.get(languageAtom), store.get(languageChoiceAtom) !== 'system');
  report();
  return store.sub(languageChoiceAtom, report);
}

/** Applies a language that was chosen outside this page. */
export function applyChosenLanguage(language: ApplicationLanguage): void {
  const store = getDefaultStore();
  const choice = language.startsWith('zh') ? 'zh' : 'en';
  if (store.get(languageChoiceAtom) !== choice) store.set(languageChoiceAtom, choice);
}
