import { expect, it, onTestFinished, vi } from 'vitest';
import * as z from 'zod';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import type { KeptText } from '#shared/chats/kept-texts.ts';
import { testIdentityScope } from '#test/identity.ts';
import { openPrivateStorage, readPrivate, savePrivate, writePrivate } from './private-storage.ts';

const any = z.unknown();

/** Opens the storage of a page, beside a main process that has `kept`. */
async function open(kept: KeptText[] = [], procedures: TestProcedures = {}) {
  const changes = new Emitter<KeptText[]>();
  const save = vi.fn<(texts: KeptText[]) => void>();
  const { session } = await renderScreen(null, {
    'drafts.followTexts': async function* () {
      yield kept;
      yield* eventStream(changes.on);
    },
    'drafts.saveTexts': (texts) => save(texts),
    ...procedures,
  });
  onTestFinished(await openPrivateStorage(session));
  return { changes, save };
}

it('hands over what is typed within a second, and once for many keys', async () => {
  const { save } = await open([{ name: 'letter', value: '"Dear"' }]);
  expect(readPrivate('letter', any)).toBe('Dear');
  // The test before this one has left something to remove.
  save.mockClear();
  writePrivate('letter', 'Dear A', 'talk');
  await expect.poll(() => save.mock.calls.length).toBe(1);
  for (const text of ['Dear Ad', 'Dear Ada']) writePrivate('letter', text, 'talk');
  await expect.poll(() => save.mock.calls.length).toBe(2);
  expect(save.mock.lastCall?.[0]).toEqual([
    { name: 'letter', value: '"Dear Ada"', subChatId: 'talk' },
  ]);
  writePrivate('letter', undefined);
  window.dispatchEvent(new Event('pagehide'));
  await vi.waitFor(() => expect(save.mock.lastCall?.[0]).toMatchObject([{ value: null }]));
});

it('saves again what could not be saved', async () => {
  const { save } = await open();
  save.mockClear();
  save.mockImplementationOnce(() => {
    throw new Error('IDENTITY_AUTHORIZATION_PAUSED');
  });
  writePrivate('letter', 'Dear Ada');
  savePrivate();
  expect(save).toHaveBeenCalledOnce();
  await vi.waitFor(() => {
    savePrivate();
    expect(save).toHaveBeenCalledTimes(2);
  });
  expect(save.mock.lastCall?.[0]).toMatchObject([{ value: '"Dear Ada"' }]);
});

it('keeps the texts of the next user if a save of the last one fails late', async () => {
  const { session } = await renderScreen(null, {
    'drafts.followTexts': async function* () {
      await new Promise((resolve) => setTimeout(resolve, 20));
      yield [{ name: 'letter', value: '"Of Ben"' }];
    },
    'drafts.saveTexts': async () => {
      await new Promise((resolve) => setTimeout(resolve, 10));
      throw new Error('IDENTITY_CHANGED');
    },
  });
  const close = await openPrivateStorage(session);
  writePrivate('letter', 'Of Ann');
  close();
  const scope = testIdentityScope('ben');
  onTestFinished(await openPrivateStorage({ ...session, scope }));
  expect(readPrivate('letter', any)).toBe('Of Ben');
});

it('follows other windows, unless the user is typing in this one', async () => {
  const { changes } = await open();
  writePrivate('mine', 'Newer');
  changes.emit([
    { name: 'mine', value: '"Older"' },
    { name: 'theirs', value: '"Hello"' },
  ]);
  await expect.poll(() => readPrivate('theirs', any)).toBe('Hello');
  expect(readPrivate('mine', any)).toBe('Newer');
});

it('takes over the drafts that earlier versions left in the browser', async () => {
  localStorage.clear();
  const { identityKey } = testIdentityScope('ann');
  const sealed = {
    iv: 'BbEf+QcP3wgafQhX',
    ciphertext:
      'o3OKnZ32KgCEBPzOP5Ogt0clZHloMD12GTQ7AEE3/asTZHhUeUCToSpn+toYQgp7pJxiIeqyJTvuz/V5FMGSh4eTlM/7kw==',
  };
  localStorage.setItem(`draft:${identityKey}:chat/talk`, JSON.stringify(sealed));
  localStorage.setItem(`draft:${identityKey}:new`, '{"text":"Not encrypted"}');
  localStorage.setItem(`new-task-workplace:${identityKey}`, '{"folder":"/bills"}');
  localStorage.setItem(`draft:${identityKey}:broken`, JSON.stringify({ ...sealed, iv: 'AAAA' }));
  localStorage.setItem('draft:somebody else:new', '{}');
  // The keyring can be locked. The drafts are then taken over at a later start.
  const stored = Object.entries(localStorage);
  const refuse = () => {
    throw new Error('SECRET_KEY_UNAVAILABLE');
  };
  await open([], { 'app.getStorageKey': refuse });
  expect(Object.entries(localStorage)).toEqual(stored);
  const { save } = await open([], { 'app.getStorageKey': () => btoa('a'.repeat(32)) });
  expect(readPrivate('draft:chat/talk', any)).toMatchObject({ text: 'Dear Ada 密' });
  expect(readPrivate('draft:new', any)).toEqual({
    text: 'Not encrypted',
    workplace: { folder: '/bills' },
  });
  expect(save.mock.calls[0]?.[0]).toMatchObject([{ subChatId: 'talk' }, { name: 'draft:new' }]);
  expect(Object.keys(localStorage).filter((key) => key.startsWith('draft:'))).toEqual([
    'draft:somebody else:new',
  ]);
});
