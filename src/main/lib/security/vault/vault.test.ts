import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { CodedError } from '#shared/errors.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { toScanText } from '../checks/findings.ts';
import { assertInertSecrets } from '../checks/shell-secrets.ts';
import { SensitiveCredentialVault } from './credential-vault.ts';
import { extractSensitiveTargets } from './protect-value.ts';
import { mapSensitiveStrings, withFilePathsOf } from './replace-strings.ts';
import { createVaultRepository } from './vault-repository.ts';

const secret = 'p"ss\\wörd 1';
const flip = (bytes: Uint8Array) => Buffer.from(bytes.map((byte) => byte ^ 0xff));

const flippingSecrets = {
  encrypt: (text: string) => flip(Buffer.from(text)),
  decrypt: (bytes: Uint8Array) => flip(bytes).toString(),
};

function openVault(directory = temporaryDirectory(), secrets = flippingSecrets) {
  const repository = createVaultRepository({ directory: () => directory, secrets: () => secrets });
  return { directory, vault: new SensitiveCredentialVault({ repository }) };
}

test('a secret is redacted in all its encodings, but not inside a token', () => {
  const { vault } = openVault();
  const token = vault.seal(secret, 'ann', 'chat', 'password');
  vault.seal('password', 'ann', 'chat', 'word');
  const value: Record<string, unknown[]> = {
    [secret]: [JSON.stringify(secret), `?p=${encodeURIComponent(secret)}`, token, 5],
  };
  const redacted = vault.redact(value);
  expect(redacted).toEqual({
    [token]: [`"${token}"`, `?p=${encodeURIComponent(token)}`, token, 5],
  });
  expect(vault.restore(redacted[token]!.slice(1, 3), 'chat', 'ann')).toEqual([
    value[secret]![1],
    secret,
  ]);
});

test('a password that is also the name of a folder leaves the files there usable', () => {
  const { vault } = openVault();
  const token = vault.seal('Bauer2024', 'ann', 'chat', 'password');
  vault.keepFolder('/home/ann/Bauer2024');
  const result = {
    detail: { filePath: '/mnt/Bauer2024/offer.md', note: 'for Bauer2024' },
    text: 'Created /home/ann/Bauer2024/offer.md with Bauer2024',
    data: [{ filePath: 'Bauer2024' }],
  };
  expect(withFilePathsOf(result, vault.redact(result))).toEqual({
    detail: { filePath: '/mnt/Bauer2024/offer.md', note: `for ${token}` },
    text: `Created /home/ann/Bauer2024/offer.md with ${token}`,
    data: [{ filePath: token }],
  });
});

test("another conversation's token stays, and an unknown, damaged or foreign one fails", () => {
  const { vault } = openVault();
  const token = vault.seal(secret, 'ann', 'chat', 'password');
  expect(vault.restore(token, 'other', 'ann')).toBe(token);
  for (const [text, identity] of [
    [token, 'bob'],
    [token.slice(0, -1), 'ann'],
    [`${token.slice(0, -24)}${'0'.repeat(24)}`, 'ann'],
  ] as const) {
    expect(() => vault.restore(text, 'chat', identity)).toThrow('invalid or expired');
  }
});

test('bound secrets survive a restart, move to a fork, and end with their conversation', () => {
  const first = openVault();
  const token = first.vault.seal('made-up-secret', 'ann', 'provisional', 'key');
  first.vault.bind('provisional', 'chat', 'ann');
  const [, file] = readdirSync(first.directory, { recursive: true, encoding: 'utf8' });
  expect(readFileSync(path.join(first.directory, file!)).includes('made-up-secret')).toBe(false);

  const { vault } = openVault(first.directory);
  const forked = vault.fork(token, 'chat', 'fork', 'ann');
  expect(forked).not.toBe(token);
  vault.deleteScope('chat');
  expect(() => vault.load('chat', 'ann')).toThrow('Conversation deleted');
  expect(readdirSync(first.directory)).toHaveLength(1);
  expect(openVault(first.directory).vault.restoreTextForDisplay(forked, 'fork', 'ann').text).toBe(
    'made-up-secret',
  );
});

test('a conversation goes on once its secrets are lost, but not while the keyring is locked', () => {
  const { directory, vault: first } = openVault();
  const token = first.seal('made-up-secret', 'ann', 'chat', 'key');
  first.bind('chat', 'chat', 'ann');
  const fail = (error: Error) => ({
    ...flippingSecrets,
    decrypt: () => {
      throw error;
    },
  });
  const locked = openVault(directory, fail(new CodedError('SECRET_KEY_UNAVAILABLE'))).vault;
  expect(() => locked.redact('Hi', 'chat', 'ann')).toThrow('SENSITIVE_STORAGE_UNAVAILABLE');
  expect(openVault(directory).vault.restoreTextForDisplay(token, 'chat', 'ann').text).toBe(
    'made-up-secret',
  );

  const { vault } = openVault(directory, fail(new Error('Unable to authenticate data')));
  expect(vault.redact('Hi', 'chat', 'ann')).toBe('Hi');
  vault.seal('new-secret', 'ann', 'chat', 'key');
  vault.bind('chat', 'chat', 'ann');
  expect(openVault(directory).vault.redact('new-secret', 'chat', 'ann')).toContain('NKSECRET');
});

test('too many secrets, too deep a value and a split character are refused', () => {
  const { vault, directory } = openVault();
  for (let count = 0; count < 2049; count++) vault.seal(`secret ${count}`, 'ann', 'chat', 'key');
  expect(() => vault.bind('chat', 'chat', 'ann')).toThrow('SENSITIVE_STORAGE_UNAVAILABLE');
  expect(readdirSync(directory)).toEqual([]);

  const nest = (depth: number): unknown => (depth === 0 ? 'text' : [nest(depth - 1)]);
  expect(mapSensitiveStrings(nest(100), String)).toEqual(nest(100));
  expect(() => mapSensitiveStrings(nest(101), String)).toThrow('nesting exceeded');

  const findings = [{ partId: 'body', ruleId: 'key', startByte: 1, endByte: 3, related: [] }];
  expect(() =>
    extractSensitiveTargets([toScanText('body', 'éa')], { complete: true, findings }, String),
  ).toThrow('splits a character');
});

test('output is redacted wherever it is cut into pieces', () => {
  const { vault } = openVault();
  const token = vault.seal('abab1ab', 'ann', 'chat', 'key');
  const output = 'x abab1ababab1ab abab1aba y';
  for (let cut = 0; cut <= output.length; cut++) {
    const end = vault.findUnfinishedSecret(output.slice(0, cut), 'chat', 'ann');
    expect(vault.redact([output.slice(0, end), output.slice(end)]).join('')).toBe(
      `x ${token}${token} ${token}a y`,
    );
  }
});

test.for([
  ['curl -u me:TOKEN x', 'abc.123', true],
  [`curl -H "A: $B" -u 'me:TOKEN' x`, 'a$(id)', true],
  ['echo TOKEN', 'a;id', false],
  ['ls TOKEN', '--delete', false],
  [`echo "'TOKEN'"`, 'a$(id)', false],
  [`ls # it's\necho TOKEN`, 'a$(id)', false],
  [`echo 'TOKEN'`, `a';id;'`, false],
] as const)('%s with the secret %s may run: %s', async ([command, value, mayRun]) => {
  const token = openVault().vault.seal(value, 'ann', 'chat', 'key');
  const verdict = await Promise.resolve()
    .then(() => assertInertSecrets(command.replace('TOKEN', token), () => value))
    .catch(String);
  expect(verdict ?? 'runs').toContain(mayRun ? 'runs' : 'shell syntax');
});
