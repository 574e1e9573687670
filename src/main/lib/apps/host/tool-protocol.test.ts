import { expect, it } from 'vitest';
import { listInput } from './tool-protocol.ts';

const names = {
  items: { en: 'Expenses', zh: '费用' },
  what: { en: 'What for', zh: '用途' },
  meals: { en: 'Meals', zh: '餐饮' },
  note: { en: 'what', zh: '用途' },
};

it('shows the input of a tool in the words of its application', () => {
  const input = { items: [{ what: 'Lunch', category: 'meals', amount: 12.5 }] };
  expect(listInput(names, input, 'zh-Hans')).toEqual({
    费用: [{ 用途: 'Lunch', category: '餐饮', amount: 12.5 }],
  });
  expect(listInput(undefined, input, 'en')).toEqual(input);
  // None may be hidden by another one with its name.
  expect(listInput(names, { what: 'Lunch', note: 'Paid' }, 'zh')).toEqual({
    what: 'Lunch',
    note: 'Paid',
  });
});
