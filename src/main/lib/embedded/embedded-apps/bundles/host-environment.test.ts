import { expect, test } from 'vitest';
import { getProfileRegistration } from './host-environment.ts';

const ask = (answer: unknown, key = 'key') =>
  getProfileRegistration(key, { getRegistration: (asked) => (asked === 'key' ? answer : null) });

test.for([
  [{ status: 'not-registered' }, { status: 'not-registered' }],
  [{ status: 'unsupported-key', value: 'x' }, { status: 'unsupported-key' }],
  [
    { status: 'available', value: ' plums ' },
    { status: 'available', value: 'plums' },
  ],
])('understands the answer %j of a profile', async ([answer, expected]) => {
  expect(await ask(answer, ' key ')).toEqual(expected);
});

test.for([{ status: 'available', value: ' ' }, { status: 'new' }, undefined])(
  'refuses the answer %j',
  async (answer) => {
    await expect(ask(answer)).rejects.toMatchObject({ code: 'INTERNAL_ERROR' });
  },
);

test('refuses an empty key, and any key without such a profile', async () => {
  const slot = { getRegistration: () => ({ status: 'not-registered' }) };
  for (const key of [undefined, ' ', 5]) {
    await expect(getProfileRegistration(key, slot)).rejects.toMatchObject({
      code: 'INVALID_ARGUMENT',
    });
  }
  await expect(getProfileRegistration('key')).rejects.toMatchObject({ code: 'NOT_SUPPORTED' });
});
