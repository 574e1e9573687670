import { useAtomValue } from 'jotai';
import { useCallback } from 'react';
import type { LocalizedText } from '#shared/apps/structure.ts';
import { languageAtom } from './language.ts';

interface NamedApp {
  readonly name: string;
  readonly displayName?: Partial<LocalizedText>;
}

/** Returns a function that names an application in the language of the interface. */
export function useAppName(): (app: NamedApp) => string {
  const language = useAtomValue(languageAtom);
  return useCallback(
    ({ name, displayName }) =>
      (language.startsWith('zh') ? displayName?.zh : displayName?.en) ?? name,
    [language],
  );
}
