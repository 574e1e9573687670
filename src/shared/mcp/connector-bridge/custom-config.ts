import { type LocalizedText, normalizeBridgeLocalizedText } from './localized-text.ts';

/** The connector that a page's form describes. */
export type BridgeServerForm = Readonly<Record<string, unknown>>;

/** The fields of a form that a configuration has under the same name. */
export const BRIDGE_CONNECTION_FIELDS = [
  'type',
  'command',
  'args',
  'env',
  'url',
  'headers',
  'timeout',
  'enabled',
  'autoAuth',
  'authType',
  'scope',
  'oauthClientId',
  'oauthBaseUrl',
  'useLocalCallback',
] as const;

/** Pairs of a form's field and the configuration's field for its text. */
export const BRIDGE_DISPLAY_FIELD_MAPPING = [
  ['iconUrl', '_iconUrl'],
  ['installSource', '_installSource'],
] as const;

/** Each row names a form's field and the configuration's fields for all languages, English and Chinese. */
export const BRIDGE_LOCALIZED_FIELD_MAPPING = [
  ['displayName', '_displayNameI18n', '_displayName', '_displayName_zh'],
  ['description', '_displayDescriptionI18n', '_displayDescription', '_displayDescription_zh'],
] as const;

/** Returns the configuration to store for a form. Fields that no table names are dropped. */
export function toCustomMcpConfig(form: BridgeServerForm): Record<string, unknown> {
  const config: Record<string, unknown> = {};
  for (const field of BRIDGE_CONNECTION_FIELDS) {
    if (form[field] !== undefined) config[field] = form[field];
  }
  for (const [source, target] of BRIDGE_DISPLAY_FIELD_MAPPING) {
    const value = form[source];
    if (typeof value === 'string' && value.trim() !== '') config[target] = value.trim();
  }
  for (const [source, allTarget, englishTarget, chineseTarget] of BRIDGE_LOCALIZED_FIELD_MAPPING) {
    const texts = toLocalizedText(form[source]);
    if (!texts) continue;
    const [first] = Object.values(texts);
    config[allTarget] = texts;
    config[englishTarget] = texts.en ?? first;
    config[chineseTarget] = texts.zh ?? first;
  }
  return config;
}

function toLocalizedText(value: unknown): LocalizedText | undefined {
  if (typeof value !== 'string') return normalizeBridgeLocalizedText(value);
  return value.trim() === '' ? undefined : { en: value.trim() };
}
