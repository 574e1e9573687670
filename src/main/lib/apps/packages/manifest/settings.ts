import type {
  AppSettingsField,
  AppSettingsOption,
  AppStringListItem,
  SettingsText,
} from '#shared/apps/manifest.ts';
import { isDeclarationIdentifier } from '#shared/apps/structure.ts';
import { isPlainRecord } from '#shared/json.ts';
import { manifestError, requireManifestRecordOf } from './checks.ts';

const maxFields = 128;
const maxOptions = 128;
const maxValueLength = 256;
const maxLabelLength = 256;
const maxDescriptionLength = 2048;
const maxItemLength = 10_000;
const maxListItems = 1000;

/** Returns the settings that an application declares. */
export function normalizeSettingsFields(
  value: unknown,
  field = 'settings',
): readonly AppSettingsField[] {
  if (!Array.isArray(value) || value.length > maxFields) {
    throw manifestError(`${field} 必须是最多 ${maxFields} 项的数组。`, field);
  }
  const keys = new Set<string>();
  const fields = Array.from(value, (entry: unknown, index) => {
    const normalized = normalizeSettingsField(entry, `${field}.${index}`);
    if (keys.has(normalized.key)) {
      throw manifestError('设置项 key 不能重复。', `${field}.${index}.key`);
    }
    keys.add(normalized.key);
    return normalized;
  });
  return Object.freeze(fields);
}

function normalizeSettingsField(value: unknown, field: string): AppSettingsField {
  const keys = ['key', 'type', 'label', 'description', 'default', 'options', 'item'];
  const record = requireManifestRecordOf(value, keys, field);
  const { key, type, options, item } = record;
  if (!isDeclarationIdentifier(key)) throw manifestError(`${field}.key 无效。`, `${field}.key`);
  if (
    (options !== undefined && type !== 'choice') ||
    (item !== undefined && type !== 'string-list')
  ) {
    throw manifestError(`${field} 包含该类型不支持的字段。`, field);
  }
  const common = {
    key,
    label: normalizeSettingsText(record.label, maxLabelLength, `${field}.label`),
    ...optionalText(record, 'description', maxDescriptionLength, field),
  };
  const invalidDefault = manifestError(`${field}.default 无效。`, `${field}.default`);
  switch (type) {
    case 'boolean': {
      const { default: value = false } = record;
      if (typeof value !== 'boolean') throw invalidDefault;
      return Object.freeze({ ...common, type, default: value });
    }
    case 'text': {
      const { default: value = '' } = record;
      if (typeof value !== 'string' || value.length > maxItemLength) throw invalidDefault;
      return Object.freeze({ ...common, type, default: value });
    }
    case 'choice': {
      const choices = normalizeSettingsOptions(options, `${field}.options`);
      const { default: value = choices[0]?.value } = record;
      const choice = choices.find((option) => option.value === value);
      if (!choice) throw invalidDefault;
      return Object.freeze({ ...common, type, default: choice.value, options: choices });
    }
    case 'string-list': {
      const { default: value = [] } = record;
      const isText = (text: unknown): text is string =>
        typeof text === 'string' && text.length <= maxItemLength;
      if (!Array.isArray(value) || value.length > maxListItems || !value.every(isText)) {
        throw invalidDefault;
      }
      return Object.freeze({
        ...common,
        type,
        default: Object.freeze([...value]),
        ...(item !== undefined && {
          item: normalizeSettingsStringListItem(item, `${field}.item`, value),
        }),
      });
    }
    default:
      throw manifestError(`${field}.type 不受支持。`, `${field}.type`);
  }
}

/** Returns the options of a setting with a fixed choice. */
export function normalizeSettingsOptions(
  options: unknown,
  field: string,
): readonly AppSettingsOption[] {
  if (!Array.isArray(options) || options.length < 1 || options.length > maxOptions) {
    throw manifestError(`${field} 必须包含 1 至 ${maxOptions} 个选项。`, field);
  }
  const values = new Set<string>();
  return Object.freeze(
    Array.from(options, (option: unknown, index) => {
      const at = `${field}.${index}`;
      const keys = ['value', 'label', 'description', 'disabled'];
      const record = requireManifestRecordOf(option, keys, at);
      const { value, disabled } = record;
      if (typeof value !== 'string' || value.length > maxValueLength) {
        throw manifestError(
          `${at}.value 必须是最多 ${maxValueLength} 个字符的文本。`,
          `${at}.value`,
        );
      }
      if (values.has(value)) throw manifestError('选项值不能重复。', `${at}.value`);
      values.add(value);
      if (disabled !== undefined && typeof disabled !== 'boolean') {
        throw manifestError(`${at}.disabled 必须是布尔值。`, `${at}.disabled`);
      }
      return Object.freeze({
        value,
        label: normalizeSettingsText(record.label, maxLabelLength, `${at}.label`),
        ...optionalText(record, 'description', maxDescriptionLength, at),
        ...(disabled !== undefined && { disabled }),
      });
    }),
  );
}

/** Returns the limits of the texts in a list. Throws if the default values do not keep to them. */
export function normalizeSettingsStringListItem(
  item: unknown,
  field: string,
  defaults: readonly string[],
): AppStringListItem {
  const record = requireManifestRecordOf(item, ['placeholder', 'minLength', 'maxLength'], field);
  const readLength = (key: 'minLength' | 'maxLength'): number | undefined => {
    const length = record[key];
    if (length === undefined) return undefined;
    if (Number.isInteger(length) && Number(length) >= 0 && Number(length) <= maxItemLength) {
      return Number(length);
    }
    throw manifestError(`${field}.${key} 必须是 0 至 ${maxItemLength} 的整数。`, `${field}.${key}`);
  };
  const [minLength, maxLength] = [readLength('minLength'), readLength('maxLength')];
  const [least, most] = [minLength ?? 0, maxLength ?? maxItemLength];
  if (least > most) {
    throw manifestError(`${field}.minLength 不能大于 maxLength。`, `${field}.minLength`);
  }
  if (defaults.some((text) => text.length < least || text.length > most)) {
    throw manifestError(`${field} 不接受当前默认值。`, field);
  }
  return Object.freeze({
    ...optionalText(record, 'placeholder', maxLabelLength, field),
    ...(minLength !== undefined && { minLength }),
    ...(maxLength !== undefined && { maxLength }),
  });
}

function optionalText<Key extends string>(
  record: Record<string, unknown>,
  key: Key,
  maxLength: number,
  field: string,
): { [Name in Key]?: SettingsText } {
  if (record[key] === undefined) return {};
  const text = normalizeSettingsText(record[key], maxLength, `${field}.${key}`);
  return { [key]: text } as { [Name in Key]?: SettingsText };
}

/** Returns a text for all languages, or one for each. */
function normalizeSettingsText(value: unknown, maxLength: number, field: string): SettingsText {
  const isText = (text: unknown): text is string =>
    typeof text === 'string' && text.trim() !== '' && text.length <= maxLength;
  if (isText(value)) return value;
  if (isPlainRecord(value) && Object.keys(value).length === 2) {
    const { en, zh } = value;
    if (isText(en) && isText(zh)) return Object.freeze({ en, zh });
  }
  throw manifestError(`${field} 必须是 1 至 ${maxLength} 个字符的文本。`, field);
}
