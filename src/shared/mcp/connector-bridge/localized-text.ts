import { isRecord } from '#shared/json.ts';

/** Maps a language code to the text in that language. */
export type LocalizedText = Record<string, string>;

/** The largest number of languages that a page may send for one text. */
export const BRIDGE_LOCALIZED_TEXT_MAX_LANGUAGES = 20;

/** Returns whether a text can be shown as it is. Control characters would break a list's layout. */
export function isBridgeDisplayText(value: unknown, maxChars: number): value is string {
  return (
    typeof value === 'string' &&
    value.trim() !== '' &&
    value.length <= maxChars &&
    // oxlint-disable-next-line no-control-regex -- Control characters are what it looks for.
    !/[\u0000-\u0008\u000B\u000C\u000E-\u001F\u007F]/.test(value)
  );
}

/** Returns null for a valid text, or the reason why it is invalid. */
export function inspectBridgeDisplayText(value: unknown, maxChars: number): string | null {
  const requirement = `a non-empty string of at most ${maxChars} characters`;
  if (typeof value === 'string') {
    return isBridgeDisplayText(value, maxChars) ? null : `must be ${requirement}`;
  }
  if (!isRecord(value)) {
    return 'must be a string or an object mapping language code to text, e.g. { "en": "...", "zh": "..." }';
  }
  const languages = Object.keys(value);
  if (languages.length === 0) return 'must not be an empty object';
  if (languages.length > BRIDGE_LOCALIZED_TEXT_MAX_LANGUAGES) {
    return `must have at most ${BRIDGE_LOCALIZED_TEXT_MAX_LANGUAGES} language keys`;
  }
  if (languages.some((language) => language.trim() === '')) {
    return 'must not have an empty language key';
  }
  const isValid = Object.values(value).every((text) => isBridgeDisplayText(text, maxChars));
  return isValid ? null : `must map every language to ${requirement}`;
}

/** Returns the texts by trimmed language, or undefined unless every one of them is usable. */
export function normalizeBridgeLocalizedText(value: unknown): LocalizedText | undefined {
  if (!isRecord(value)) return undefined;
  const entries = Object.entries(value).map(
    ([language, text]) => [language.trim(), typeof text === 'string' ? text.trim() : ''] as const,
  );
  const isUsable =
    entries.length > 0 &&
    entries.length <= BRIDGE_LOCALIZED_TEXT_MAX_LANGUAGES &&
    entries.every(([language, text]) => language !== '' && text !== '');
  return isUsable ? Object.fromEntries(entries) : undefined;
}

/** Combines an English and a Chinese text. Returns undefined if both are missing. */
export function localizedTextFromLegacyFields(
  english: string | undefined,
  chinese: string | undefined,
): LocalizedText | undefined {
  const [en, zh] = [english?.trim(), chinese?.trim()];
  return en || zh ? { ...(en && { en }), ...(zh && { zh }) } : undefined;
}
