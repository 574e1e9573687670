import { useAtomValue } from 'jotai';
import { useCallback } from 'react';
import { type NamedApp, nameOfApp } from '#shared/apps/app-name.ts';
import { languageAtom } from './language.ts';

/** Returns a function that names an application in the language of the interface. */
export function useAppName(): (app: NamedApp) => string {
  const language = useAtomValue(languageAtom);
  return useCallback((app) => nameOfApp(app, language), [language]);
}
