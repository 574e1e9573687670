import { createTranslate, type PlainKeyOf } from '#shared/locale/texts.ts';
import { commonTexts } from '#shared/locale/texts/common.ts';
import { shellTexts } from '#shared/locale/texts/shell.ts';

/** Only the shell's own texts, because all tables together would delay the start of the browser. */
const texts = { ...commonTexts, ...shellTexts };

export type ShellTextKey = PlainKeyOf<typeof texts>;

/** Returns a text of the shell in the given language. */
export const translate = createTranslate(texts);
