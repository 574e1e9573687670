import { createTranslator, type Translator } from '#shared/locale/translate.ts';

/** The languages of a card. The platform's client shows the one that its user reads. */
export const cardLocales = ['zh_cn', 'en_us'] as const;

export interface CardText {
  content: string;
  i18n_content: Record<(typeof cardLocales)[number], string>;
}

const english = createTranslator('en');
const chinese = createTranslator('zh');

/** Returns a text in every language of the card. */
export function translateCard(read: (t: Translator) => string): CardText {
  const content = read(english);
  return { content, i18n_content: { zh_cn: read(chinese), en_us: content } };
}
