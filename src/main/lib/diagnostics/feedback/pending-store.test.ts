import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { FeedbackPendingStore } from './pending-store.ts';
import type { StoredFeedback } from './types.ts';

function createStore(isRelease = true) {
  const userDataPath = temporaryDirectory();
  const keyring = { isOpen: true, key: 1 };
  const flip = (bytes: Uint8Array) => bytes.map((byte) => byte ^ keyring.key);
  const safeStorage = {
    isEncryptionAvailable: () => keyring.isOpen,
    encryptString: (text: string) => flip(Buffer.from(text)),
    decryptString: (bytes: Uint8Array) => Buffer.from(flip(bytes)).toString(),
  };
  const directory = path.join(userDataPath, 'feedback-deliveries');
  return {
    keyring,
    directory,
    store: new FeedbackPendingStore({ userDataPath, safeStorage, isRelease, log }),
    list: () => readdirSync(directory).toSorted(),
    readPlain: () => JSON.parse(readFileSync(path.join(directory, 'deliveries.json'), 'utf8')),
  };
}

function createRecord(requestId: string, description = 'secret words'): StoredFeedback {
  const initiate = { request_id: requestId, file_name: '', file_size: 1, file_sha256: '' };
  const common = { requestId, accountScope: 'a', zipPath: '', createdAt: '2026-01-01' };
  return { ...common, initiate: { ...initiate, description } };
}

const idsOf = async (store: FeedbackPendingStore): Promise<string[]> =>
  (await store.load()).map(({ requestId }) => requestId);

it('writes text only while there is no encryption, and encrypts it afterwards', async () => {
  const { store, keyring, directory, list, readPlain } = createStore();
  await Promise.all(['a', 'b', 'c'].map((id) => store.save(createRecord(id))));
  expect(await idsOf(store)).toEqual(['a', 'b', 'c']);
  expect(list()).toEqual(['deliveries.enc']);
  expect(readFileSync(path.join(directory, 'deliveries.enc'), 'utf8')).not.toContain('secret');

  keyring.isOpen = false;
  await store.save(createRecord('d'));
  await store.remove(['b']);
  expect(readPlain()).toMatchObject({ version: 1, removedRequestIds: ['b'] });
  expect(await idsOf(store)).toEqual(['d']);

  keyring.isOpen = true;
  await store.save(createRecord('a', 'changed'));
  expect(list()).toEqual(['deliveries.enc']);
  expect(await idsOf(store)).toEqual(['a', 'c', 'd']);
  await store.save(createRecord('b'));
  expect(await idsOf(store)).toEqual(['a', 'c', 'd', 'b']);
});

it('does not bring back what was removed if a crash leaves the plain file behind', async () => {
  const { store, keyring, directory } = createStore();
  keyring.isOpen = false;
  await store.save(createRecord('a'));
  const file = path.join(directory, 'deliveries.json');
  const plain = readFileSync(file);
  keyring.isOpen = true;
  await store.remove(['a']);
  writeFileSync(file, plain);
  expect(await idsOf(store)).toEqual([]);
});

it('sets aside what it can never read, and stores new feedback encrypted', async () => {
  const { store, keyring, directory, list } = createStore();
  await store.save(createRecord('a'));
  keyring.key = 2;
  await store.save(createRecord('b'));
  writeFileSync(path.join(directory, 'deliveries.json'), '{"vers');
  await store.save(createRecord('c'));
  expect(await idsOf(store)).toEqual(['b', 'c']);
  expect(list()).toEqual([
    'deliveries.enc',
    expect.stringMatching(/^deliveries\.enc\.\d+\.unreadable$/),
    expect.stringMatching(/^deliveries\.json\.\d+\.unreadable$/),
  ]);
});

it('writes a bare list in a development build, until a record was removed', async () => {
  const { store, keyring, readPlain } = createStore(false);
  keyring.isOpen = false;
  await store.save(createRecord('a'));
  expect(readPlain()).toMatchObject([{ requestId: 'a' }]);
  await store.remove(['a']);
  expect(readPlain()).toEqual({ version: 1, records: [], removedRequestIds: ['a'] });
});
