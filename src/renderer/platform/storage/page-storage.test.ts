import { createStore } from 'jotai';
import { afterEach, expect, it, vi } from 'vitest';
import * as z from 'zod';
import { storedAtom } from './page-storage.ts';

afterEach(() => localStorage.clear());

it('keeps a value over restarts and follows other windows', () => {
  const schema = z.number().max(400);
  const widthAtom = (): ReturnType<typeof storedAtom<number>> => storedAtom('width', schema, 260);
  const width = widthAtom();
  const store = createStore();
  expect(store.get(width)).toBe(260);
  store.set(width, 300);
  expect(createStore().get(widthAtom())).toBe(300);

  const changed = vi.fn<() => void>();
  const stop = store.sub(width, changed);
  localStorage.setItem('width', '320');
  window.dispatchEvent(new StorageEvent('storage', { key: 'width' }));
  expect(store.get(width)).toBe(320);
  expect(changed).toHaveBeenCalledOnce();
  stop();
});

it.each(['4000', '"wide"', '{', 'null'])('takes %s for nothing', (text) => {
  localStorage.setItem('width', text);
  expect(createStore().get(storedAtom('width', z.number().max(400), 260))).toBe(260);
});
