import { isRecord } from '#shared/json.ts';

/** Returns the name and description of a card in the locale, as far as the market has them. */
export function pickTexts(
  card: Record<string, unknown>,
  locale: string,
): { name: string; description: string } {
  const pick = (key: string): string => {
    const translations = card[`${key}I18n`];
    const values = isRecord(translations)
      ? [translations[locale], translations[locale.split('-')[0] ?? '']]
      : [];
    const isText = (value: unknown): value is string =>
      typeof value === 'string' && value.trim() !== '';
    return [...values, card[key]].find(isText)?.trim() ?? '';
  };
  return { name: pick('name'), description: pick('description') };
}
