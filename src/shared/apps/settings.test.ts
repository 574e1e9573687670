import { expect, test } from 'vitest';
import type { AppSettingsField } from './manifest.ts';
import {
  acceptSettingValue,
  coerceSettingValue,
  type SettingMessages,
  validateNumberText,
  validateStringList,
} from './settings.ts';

const messages: SettingMessages = {
  invalid: 'invalid',
  tooSmall: (min) => `at least ${min}`,
  tooLarge: (max) => `at most ${max}`,
  tooFew: (count) => `at least ${count} items`,
  tooMany: (count) => `at most ${count} items`,
  duplicate: 'duplicate',
  itemTooShort: (length) => `item below ${length}`,
  itemTooLong: (length) => `item above ${length}`,
  itemPattern: 'item pattern',
};

const options = ['a', 'b'].map((value) => ({ value, label: value }));

test.each<[type: AppSettingsField['type'], stored: unknown, value: unknown]>([
  ['number', '3', undefined],
  ['number', Infinity, undefined],
  ['choice', 'c', undefined],
  ['multiChoice', ['b', 'a', 'b'], ['b', 'a']],
  ['multiChoice', ['a', 'c'], undefined],
  ['stringList', ['a', 1], undefined],
  ['shortcut', 'Shift+Cmd+K', 'mod+shift+k'],
  ['shortcut', 'shift', undefined],
  ['file', null, undefined],
])('reads a stored %s of %j as %j', (type, stored, value) => {
  const field = { key: 'x', label: 'X', type, options } as unknown as AppSettingsField;
  expect(coerceSettingValue(field, stored)).toEqual(value);
});

test('a typed number keeps to its limits and steps', () => {
  const check = (text: string, step = 0.1) =>
    Object.values(validateNumberText({ min: 1, max: 9, step }, text, messages))[0];
  expect(['  ', 'x', '0.9', '9.1', '1.3', '1.35'].map((text) => check(text))).toEqual([
    'invalid',
    'invalid',
    'at least 1',
    'at most 9',
    1.3,
    'invalid',
  ]);
  expect(check('2', 0)).toBe('invalid');
});

test('the first fault of a list is reported', () => {
  const check = (list: readonly string[], item = {}) =>
    validateStringList(
      { minItems: 2, maxItems: 3, uniqueItems: true, item: { maxLength: 3, ...item } },
      list,
      messages,
    );
  const fail = (): never => {
    throw new Error('broken');
  };
  expect(check(['a'])).toBe('at least 2 items');
  expect(check(['a', 'a', 'a', 'a'])).toBe('at most 3 items');
  expect(check(['a', 'a'])).toBe('duplicate');
  expect(check(['a', 'long'])).toBe('item above 3');
  expect(check(['', 'b'], { minLength: 1 })).toBe('item below 1');
  expect(check(['a', 'B'], { pattern: /^[a-z]$/ })).toBe('item pattern');
  expect(check(['a', 'b'], { validate: fail })).toBe('item pattern');
  expect(check(['a', 'b'], { validate: (text: string) => `no ${text}` })).toBe('no a');
  expect(check(['a', 'b'])).toBeUndefined();
});

test('nothing is stored that a setting does not allow', () => {
  const field = { key: 'x', label: 'X', type: 'string', default: '' } as const;
  expect(acceptSettingValue(field, 'x'.repeat(10_001))).toBeUndefined();
  const list = { ...field, type: 'stringList', default: [], maxItems: 1 } as const;
  expect([acceptSettingValue(list, ['a']), acceptSettingValue(list, ['a', 'b'])]).toEqual([
    ['a'],
    undefined,
  ]);
});
