import {
  formatMessage,
  toTextLanguage,
  type PlainKeyOf,
  type TextArgs,
} from '#shared/locale/texts.ts';
import { commonTexts } from '#shared/locale/texts/common.ts';
import { shellTexts } from '#shared/locale/texts/shell.ts';

/** Only the shell's own texts, because all tables together would delay the start of the browser. */
const texts = { ...commonTexts, ...shellTexts };

type ShellTexts = typeof texts;

export type ShellTextKey = PlainKeyOf<ShellTexts>;

/** Returns a text of the shell in the given language, with its placeholders filled in. */
export function translate<Key extends keyof ShellTexts>(
  language: string,
  key: Key,
  ...[values]: TextArgs<ShellTexts[Key]>
): string {
  const textLanguage = toTextLanguage(language);
  return formatMessage(textLanguage, texts[key][textLanguage], values);
}
