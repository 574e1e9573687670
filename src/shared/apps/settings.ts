import { normalizeKey, parseKeybinding } from '../keyboard/keybinding.ts';
import type { AppSettingsField } from './manifest.ts';

/** The kinds of settings that an application can declare. */
export const appSettingFieldTypes = [
  'boolean',
  'choice',
  'string',
  'password',
  'file',
  'directory',
  'number',
  'shortcut',
  'stringList',
  'multiChoice',
] as const satisfies readonly AppSettingsField['type'][];

export type AppSettingValue = boolean | number | string | readonly string[];

export const MAX_SETTING_TEXT_LENGTH = 10_000;
export const MAX_SETTING_LIST_LENGTH = 1000;

/** A setting as pages show it. */
export interface AppSetting {
  readonly field: AppSettingsField;
  /** Absent for a password, which leaves the main process only for the application. */
  readonly value?: AppSettingValue;
  /** True for a password that has been set. */
  readonly isSet?: boolean;
}

/** Whether a change of a setting was stored, and if not, why. */
export interface AppSettingAnswer {
  readonly accepted: boolean;
  readonly error?: string;
}

/** Returns a stored value in the type of its setting, or undefined if it does not fit. */
export function coerceSettingValue(
  field: AppSettingsField,
  value: unknown,
): AppSettingValue | undefined {
  switch (field.type) {
    case 'boolean':
      return typeof value === 'boolean' ? value : undefined;
    case 'number':
      return Number.isFinite(value) ? Number(value) : undefined;
    case 'string':
    case 'password':
    case 'file':
    case 'directory':
      return typeof value === 'string' ? value : undefined;
    case 'choice':
      return field.options.find((option) => option.value === value)?.value;
    case 'shortcut':
      return normalizeShortcut(value);
    case 'stringList':
      return isTextList(value) ? value : undefined;
    case 'multiChoice': {
      const known = new Set(field.options.map((option) => option.value));
      const isKnown = isTextList(value) && value.every((each) => known.has(each));
      return isKnown ? [...new Set(value)] : undefined;
    }
    default:
      return undefined;
  }
}

function isTextList(value: unknown): value is readonly string[] {
  return Array.isArray(value) && value.every((each) => typeof each === 'string');
}

const modifierOrder = ['mod', 'ctrl', 'alt', 'shift', 'meta'];
const modifierNames: Readonly<Record<string, string>> = {
  cmd: 'mod',
  opt: 'alt',
  win: 'meta',
  super: 'meta',
};

/** Returns a shortcut in the form "mod+alt+shift+k". An empty text stands for none. */
function normalizeShortcut(value: unknown): string | undefined {
  if (value === '') return value;
  if (typeof value !== 'string') return undefined;
  const { modifiers, key } = parseKeybinding(value.toLowerCase());
  const pressed = new Set(modifiers.map((name) => modifierNames[name] ?? name));
  const name = normalizeKey(key);
  if (!/^([^\s+]|[a-z]+\d*)$/.test(name) || modifierOrder.includes(name)) return undefined;
  return [...modifierOrder.filter((modifier) => pressed.has(modifier)), name].join('+');
}

export interface SettingMessages {
  readonly invalid: string;
  readonly tooSmall: (min: number) => string;
  readonly tooLarge: (max: number) => string;
  readonly tooFew: (minItems: number) => string;
  readonly tooMany: (maxItems: number) => string;
  readonly duplicate: string;
  readonly itemTooShort: (minLength: number) => string;
  readonly itemTooLong: (maxLength: number) => string;
  readonly itemPattern: string;
}

interface NumberLimits {
  readonly min?: number;
  readonly max?: number;
  readonly step?: number;
}

/** Returns the number that the user has typed, or what is wrong with it. */
export function validateNumberText(
  { min, max, step }: NumberLimits,
  text: string,
  messages: Pick<SettingMessages, 'invalid' | 'tooSmall' | 'tooLarge'>,
): { readonly value: number } | { readonly error: string } {
  const value = text.trim() === '' ? Number.NaN : Number(text);
  if (!Number.isFinite(value)) return { error: messages.invalid };
  if (min !== undefined && value < min) return { error: messages.tooSmall(min) };
  if (max !== undefined && value > max) return { error: messages.tooLarge(max) };
  if (step !== undefined && !isWholeStep(value - (min ?? 0), step)) {
    return { error: messages.invalid };
  }
  return { value };
}

/** Decimal fractions are not exact in binary, so the number of steps is not either. */
function isWholeStep(distance: number, step: number): boolean {
  if (!Number.isFinite(step) || step <= 0) return false;
  const steps = distance / step;
  const tolerance = 8 * Number.EPSILON * Math.max(1, Math.abs(steps));
  return Math.abs(steps - Math.round(steps)) <= tolerance;
}

interface ListLimits {
  readonly minItems?: number;
  readonly maxItems?: number;
  readonly uniqueItems?: boolean;
  readonly item?: {
    readonly minLength?: number;
    readonly maxLength?: number;
    readonly pattern?: RegExp;
    /** Returns what is wrong with an item, if anything. */
    readonly validate?: (item: string) => string | undefined;
  };
}

/** Returns what is wrong with a list of texts, if anything. */
export function validateStringList(
  { minItems = 0, maxItems = Infinity, uniqueItems, item = {} }: ListLimits,
  list: readonly string[],
  messages: Omit<SettingMessages, 'invalid' | 'tooSmall' | 'tooLarge'>,
): string | undefined {
  if (list.length < minItems) return messages.tooFew(minItems);
  if (list.length > maxItems) return messages.tooMany(maxItems);
  if (uniqueItems && new Set(list).size < list.length) return messages.duplicate;
  const { minLength = 0, maxLength = Infinity, pattern, validate } = item;
  for (const text of list) {
    if (text.length < minLength) return messages.itemTooShort(minLength);
    if (text.length > maxLength) return messages.itemTooLong(maxLength);
    if (pattern && text.search(pattern) < 0) return messages.itemPattern;
    try {
      const problem = validate?.(text);
      if (problem !== undefined) return problem;
    } catch {
      return messages.itemPattern;
    }
  }
  return undefined;
}

/** For callers that only want to know whether a value is allowed. */
const faults: SettingMessages = {
  invalid: 'invalid',
  tooSmall: () => 'too small',
  tooLarge: () => 'too large',
  tooFew: () => 'too few',
  tooMany: () => 'too many',
  duplicate: 'duplicate',
  itemTooShort: () => 'item too short',
  itemTooLong: () => 'item too long',
  itemPattern: 'item invalid',
};

/** Returns the value as it is stored, or undefined if the setting does not allow it. */
export function acceptSettingValue(
  field: AppSettingsField,
  value: unknown,
): AppSettingValue | undefined {
  const coerced = coerceSettingValue(field, value);
  if (coerced === undefined) return undefined;
  if (typeof coerced === 'string') {
    return coerced.length <= MAX_SETTING_TEXT_LENGTH ? coerced : undefined;
  }
  if (field.type === 'number') {
    return 'error' in validateNumberText(field, String(coerced), faults) ? undefined : coerced;
  }
  if (typeof coerced !== 'object') return coerced;
  const isTooLong =
    coerced.length > MAX_SETTING_LIST_LENGTH ||
    coerced.some((text) => text.length > MAX_SETTING_TEXT_LENGTH);
  const limits = field.type === 'stringList' ? field : {};
  return isTooLong || validateStringList(limits, coerced, faults) ? undefined : coerced;
}
