import * as z from 'zod';
import type {
  AppSettingsField,
  AppSettingsOption,
  AppStringListItem,
  SettingsText,
} from '#shared/apps/manifest.ts';
import {
  acceptSettingValue,
  MAX_SETTING_LIST_LENGTH,
  MAX_SETTING_TEXT_LENGTH,
} from '#shared/apps/settings.ts';
import { isDeclarationIdentifier } from '#shared/apps/structure.ts';
import { isPlainRecord } from '#shared/json.ts';
import { manifestError, requireManifestRecord, requireManifestRecordOf } from './checks.ts';

const maxFields = 128;
const maxOptions = 128;
const maxValueLength = 256;
const maxLabelLength = 256;
const maxDescriptionLength = 2048;

const filtersSchema = z
  .array(
    z.strictObject({
      name: z.string().min(1).max(maxLabelLength),
      extensions: z
        .array(z.string().regex(/^[\da-z]+(\.[\da-z]+)*$/i))
        .min(1)
        .max(64),
    }),
  )
  .max(32);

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

/** The keys that a type of setting has besides those of every setting. */
const keysOfTypes: Readonly<Record<AppSettingsField['type'], readonly string[]>> = {
  boolean: [],
  string: [],
  password: [],
  file: ['filters'],
  directory: [],
  number: ['min', 'max', 'step'],
  shortcut: [],
  choice: ['options'],
  multiChoice: ['options'],
  stringList: ['minItems', 'maxItems', 'uniqueItems', 'item'],
};

function isFieldType(type: unknown): type is AppSettingsField['type'] {
  return typeof type === 'string' && Object.hasOwn(keysOfTypes, type);
}

function normalizeSettingsField(value: unknown, field: string): AppSettingsField {
  const { type } = requireManifestRecord(value, field);
  if (!isFieldType(type)) throw manifestError(`${field}.type 不受支持。`, `${field}.type`);
  const keys = ['key', 'type', 'label', 'description', 'default', ...keysOfTypes[type]];
  const record = requireManifestRecordOf(value, keys, field);
  const { key } = record;
  if (!isDeclarationIdentifier(key)) throw manifestError(`${field}.key 无效。`, `${field}.key`);
  const common = {
    key,
    label: normalizeSettingsText(record.label, maxLabelLength, `${field}.label`),
    ...optionalText(record, 'description', maxDescriptionLength, field),
    ...readLimits(type, record, field),
  };
  const fallback = defaultOf(type, common);
  const declared = { ...common, type, default: fallback } as AppSettingsField;
  const given = record.default ?? fallback;
  if (type === 'stringList' && record.item !== undefined && isTextList(given)) {
    const item = normalizeSettingsStringListItem(record.item, `${field}.item`, given);
    Object.assign(declared, { item });
  }
  const accepted = acceptSettingValue(declared, given);
  // Everybody can read a package, so it holds no passwords.
  if (accepted === undefined || (type === 'password' && accepted !== '')) {
    throw manifestError(`${field}.default 无效。`, `${field}.default`);
  }
  return Object.freeze({ ...declared, default: accepted } as AppSettingsField);
}

interface FieldLimits {
  readonly min?: number;
  readonly options?: readonly AppSettingsOption[];
}

function defaultOf(type: AppSettingsField['type'], { min = 0, options }: FieldLimits): unknown {
  if (type === 'boolean') return false;
  if (type === 'number') return min;
  if (type === 'choice') return options?.[0]?.value;
  return type === 'stringList' || type === 'multiChoice' ? Object.freeze([]) : '';
}

function readLimits(
  type: AppSettingsField['type'],
  record: Record<string, unknown>,
  field: string,
): FieldLimits {
  const read = (key: string, isValid: (value: unknown) => boolean): object => {
    const { [key]: value } = record;
    if (value === undefined) return {};
    if (isValid(value)) return { [key]: value };
    throw manifestError(`${field}.${key} 无效。`, `${field}.${key}`);
  };
  switch (type) {
    case 'choice':
    case 'multiChoice':
      return { options: normalizeSettingsOptions(record.options, `${field}.options`) };
    case 'number':
      return {
        ...read('min', Number.isFinite),
        ...read('max', (max) => Number.isFinite(max) && Number(max) >= Number(record.min ?? max)),
        ...read('step', (step) => Number.isFinite(step) && Number(step) > 0),
      };
    case 'stringList': {
      const isCount = (count: unknown): boolean =>
        Number.isInteger(count) && Number(count) >= 0 && Number(count) <= MAX_SETTING_LIST_LENGTH;
      return {
        ...read('minItems', isCount),
        ...read('maxItems', (max) => isCount(max) && Number(max) >= Number(record.minItems ?? 0)),
        ...read('uniqueItems', (value) => typeof value === 'boolean'),
      };
    }
    case 'file':
      return read('filters', (filters) => filtersSchema.safeParse(filters).success);
    case 'boolean':
    case 'string':
    case 'password':
    case 'directory':
    case 'shortcut':
      return {};
  }
}

function isTextList(value: unknown): value is readonly string[] {
  return Array.isArray(value) && value.every((text) => typeof text === 'string');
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
    if (
      Number.isInteger(length) &&
      Number(length) >= 0 &&
      Number(length) <= MAX_SETTING_TEXT_LENGTH
    ) {
      return Number(length);
    }
    throw manifestError(
      `${field}.${key} 必须是 0 至 ${MAX_SETTING_TEXT_LENGTH} 的整数。`,
      `${field}.${key}`,
    );
  };
  const [minLength, maxLength] = [readLength('minLength'), readLength('maxLength')];
  const [least, most] = [minLength ?? 0, maxLength ?? MAX_SETTING_TEXT_LENGTH];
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
