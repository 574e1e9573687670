import { type ApplicationLanguage, detectApplicationLanguage } from '#shared/locale/languages.ts';
import { getPreferredSystemLanguages } from './system-languages.ts';

let current: ApplicationLanguage | undefined;

/**
 * The language of the interface, without the setting that stores it. The browser starts before the settings and
 * texts are loaded.
 */
export const currentLanguage = {
  get: (): ApplicationLanguage => (current ??= detectSystemLanguage()),
  set: (language: ApplicationLanguage): void => void (current = language),
};

export function detectSystemLanguage(
  preferred = getPreferredSystemLanguages(),
): ApplicationLanguage {
  return detectApplicationLanguage(preferred[0] ?? 'en');
}
