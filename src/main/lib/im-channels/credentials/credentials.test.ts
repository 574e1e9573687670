import { mkdir, readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { beforeEach, expect, it } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { CredentialFile } from './credential-file.ts';

let directory: string;
let isAvailable: boolean;
beforeEach(() => {
  directory = temporaryDirectory();
  isAvailable = true;
});

const reverse = (text: string) => Array.from(text).toReversed().join('');
const openFile = (ownsPlainText = true) =>
  new CredentialFile({
    file: path.join(directory, 'own', 'token.bin'),
    plainTextFile: path.join(directory, 'token.txt'),
    encryption: {
      isEncryptionAvailable: () => isAvailable,
      encryptString: (text) => Buffer.from(reverse(text)),
      decryptString: (bytes) => reverse(Buffer.from(bytes).toString()),
    },
    ownsPlainText,
    messages: { empty: 'Cannot save empty token', saved: '', loadFailed: '' },
    log: silentLogger,
  });
const leaveText = (text: string) => writeFile(path.join(directory, 'token.txt'), text);
const readText = () => readFile(path.join(directory, 'token.txt'), 'utf8').catch(() => undefined);

it('keeps a secret encrypted, and replaces the text of an earlier version', async () => {
  const file = openFile();
  await leaveText('old');
  await file.save('secret');
  expect(await readText()).toBeUndefined();
  expect(await readFile(path.join(directory, 'own', 'token.bin'), 'utf8')).toBe('terces');
  expect(await file.load()).toBe('secret');
  await file.delete();
  expect(await file.load()).toBeUndefined();
  await expect(file.save('')).rejects.toThrow('Cannot save empty token');
});

it('encrypts the text of an earlier version when it is first read', async () => {
  await leaveText(' old \n');
  // An encrypted file that holds nothing does not hide the text.
  await mkdir(path.join(directory, 'own'));
  await writeFile(path.join(directory, 'own', 'token.bin'), '');
  expect(await openFile().load()).toBe('old');
  expect(await readText()).toBeUndefined();
  expect(await openFile().load()).toBe('old');
});

it('still reads the text without encryption, but saves nothing', async () => {
  await leaveText('old');
  isAvailable = false;
  expect(await openFile().load()).toBe('old');
  await expect(openFile().save('new')).rejects.toThrow('safeStorage not available in production');
  expect(await readText()).toBe('old');
});

it('gives the text only to the identity that takes over the earlier data', async () => {
  await leaveText('old');
  const file = openFile(false);
  expect([await file.load(), await readText()]).toEqual([undefined, 'old']);
  await file.adopt();
  expect([await file.load(), await readText()]).toEqual(['old', undefined]);

  await leaveText('another');
  await file.save('newer');
  expect(await readText()).toBe('another');
  await file.adopt();
  expect([await file.load(), await readText()]).toEqual(['newer', undefined]);
});

it('reports an unreadable secret as absent', async () => {
  await mkdir(path.join(directory, 'token.txt'));
  expect(await openFile().load()).toBeUndefined();
});
