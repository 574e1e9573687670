import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { deleteSetting, getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { Emitter } from '#shared/async/emitter.ts';
import {
  type ApplicationLanguage,
  SUPPORTED_APPLICATION_LANGUAGES,
} from '#shared/locale/languages.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import { currentLanguage, detectSystemLanguage } from './current-language.ts';

const languageSchema = z.enum(SUPPORTED_APPLICATION_LANGUAGES);
const definition = {
  schema: languageSchema.optional(),
  default: undefined,
  scope: 'device',
} as const;

/** The language that the user chose. It is absent while the application follows the system. */
const applicationLanguageSetting = defineSetting({ ...definition, key: 'applicationLanguage' });
/** The name of the setting in earlier versions. */
const legacyLanguageSetting = defineSetting({ ...definition, key: 'language' });

const choices = new Emitter<ApplicationLanguage>();
const changes = new Emitter();

/** Fires when the user has chosen a language. */
export const onApplicationLanguageChanged = choices.on;
/** Fires when `t` answers in another language, whether the user has chosen it or the system has it. */
export const onTextLanguageChanged = changes.on;

export const getLanguage = currentLanguage.get;

/** Applies the stored choice, or else the system's language. Returns whether there was a choice. */
export function initializeApplicationLanguage(preferred?: string[]): {
  language: ApplicationLanguage;
  persisted: boolean;
} {
  const current = getSetting(applicationLanguageSetting);
  const legacy = getSetting(legacyLanguageSetting);
  if (legacy) {
    if (!current) setSetting(applicationLanguageSetting, legacy);
    deleteSetting(legacyLanguageSetting);
  }
  const chosen = current ?? legacy;
  const language = chosen ?? detectSystemLanguage(preferred);
  currentLanguage.set(language);
  return { language, persisted: chosen !== undefined };
}

/** Stores and applies the user's choice. Returns false if the application does not have the language. */
export function setApplicationLanguage(value: unknown): boolean {
  const { data: language } = languageSchema.safeParse(value);
  if (!language) return false;
  setSetting(applicationLanguageSetting, language);
  applyLanguage(language);
  choices.emit(language);
  return true;
}

/**
 * Takes over the system's language from a page that has just started. If the user has chosen another one, the browser has
 * lost that choice, and the pages hear of it again.
 */
export function adoptSystemLanguage(language: ApplicationLanguage): void {
  const chosen = getSetting(applicationLanguageSetting);
  if (chosen) choices.emit(chosen);
  else applyLanguage(language);
}

/** Forgets the user's choice and follows the system, whose language the page knows best. */
export function followSystemLanguage(language: ApplicationLanguage): void {
  deleteSetting(applicationLanguageSetting);
  applyLanguage(language);
}

function applyLanguage(language: ApplicationLanguage): void {
  const hasChanged = language !== getLanguage();
  currentLanguage.set(language);
  if (hasChanged) changes.emit();
}

/** Returns a text in the language of the interface. */
export const t = createTranslator(getLanguage);
