import { mainTexts } from './main-texts.ts';
import { pageTexts } from './page-texts.ts';
import {
  formatMessage,
  type PlainKeyOf,
  type TextArgs,
  type Texts,
  toTextLanguage,
  type TranslatorOf,
} from './texts.ts';
import { desktopTexts } from './texts/desktop.ts';

type AllTexts = typeof desktopTexts & typeof mainTexts & typeof pageTexts;

/**
 * All texts, for the main process and the local back end. A table loads when none before it has a text, and the start
 * needs only the first.
 */
const tables: (() => Texts)[] = [() => desktopTexts, () => mainTexts, () => pageTexts];

function findText(key: string): Texts[keyof Texts] | undefined {
  for (const getTable of tables) {
    const table = getTable();
    if (Object.hasOwn(table, key)) return table[key as keyof Texts];
  }
  return undefined;
}

/** The key of a text without placeholders. */
export type TextKey = PlainKeyOf<AllTexts>;

export type Translator = TranslatorOf<AllTexts>;

/** Returns a text in the given language, with its placeholders filled in. */
export function translate<Key extends keyof AllTexts>(
  language: string,
  key: Key,
  ...[values]: TextArgs<AllTexts[Key]>
): string {
  const textLanguage = toTextLanguage(language);
  return formatMessage(textLanguage, findText(key)![textLanguage], values);
}

/** Binds `translate` to a language, or to a function that returns the current one. */
export function createTranslator(language: string | (() => string)): Translator {
  const getLanguage = typeof language === 'string' ? () => language : language;
  return Object.assign(
    <Key extends keyof AllTexts>(key: Key, ...args: TextArgs<AllTexts[Key]>) =>
      translate(getLanguage(), key, ...args),
    { has: (key: string) => findText(key) !== undefined },
  );
}
