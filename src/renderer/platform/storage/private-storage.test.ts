import { afterEach, expect, it, vi } from 'vitest';
import * as z from 'zod';
import { openPrivateStorage, readPrivate, writePrivate } from './private-storage.ts';

const schema = z.object({ text: z.string() });
const restart = (key = 'a') => openPrivateStorage(async () => btoa(key.repeat(32)));
const stored = (key: string) => vi.waitUntil(() => localStorage.getItem(key));

afterEach(() => localStorage.clear());

it('keeps the latest value over a restart, readable only with the same key', async () => {
  await restart();
  const text = `Password 密码 ${'x'.repeat(300_000)}`;
  writePrivate('sent', { text: 'Gone' });
  writePrivate('sent', undefined);
  writePrivate('draft', { text: 'Password' });
  writePrivate('draft', { text });
  expect(await stored('draft')).not.toContain('Password');

  await restart();
  expect(readPrivate('draft', schema)).toEqual({ text });
  expect(readPrivate('sent', schema)).toBeUndefined();
  await restart('b');
  expect(readPrivate('draft', schema)).toBeUndefined();
});

it('reads an unencrypted value of an earlier version, and follows other windows', async () => {
  localStorage.setItem('old', '{"text":"Hello"}');
  await restart();
  expect(readPrivate('old', schema)).toEqual({ text: 'Hello' });

  writePrivate('mine', { text: 'Bye' });
  localStorage.setItem('theirs', await stored('mine'));
  window.dispatchEvent(new StorageEvent('storage', { key: 'theirs' }));
  await expect.poll(() => readPrivate('theirs', schema)).toEqual({ text: 'Bye' });
});
