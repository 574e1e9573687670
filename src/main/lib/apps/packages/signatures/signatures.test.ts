import { createHash, generateKeyPairSync } from 'node:crypto';
import { appendFile, open } from 'node:fs/promises';
import { expect, it } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { defaultPackageLimits } from '../../constants.ts';
import { packFiles, signPackage, withComment, writePackage } from '../../test/packages.ts';
import { collectEntries } from '../archive/read-archive.ts';
import { readLocalArchiveSignature, type SigningTrust } from './archive-signature.ts';
import { DeviceSigningKeys } from './device-signing-keys.ts';
import { emptyCache, mergeCacheEntries, mergeDirectory, parseCache } from './key-cache.ts';
import { resolveTrustLevel } from './origin-verification.ts';
import { type AppSigningKey, importAppSigningKey, parseAppSigningJwks } from './signing-keys.ts';

const sourceUrl = 'https://market.example/open-platform/v1/nkapp/jwks.json';
const sha256 = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex');

function createKey(kid: string) {
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const jwk = { ...publicKey.export({ format: 'jwk' }), kid, alg: 'ES256', use: 'sig' };
  const { key } = importAppSigningKey({ ...jwk, status: 'active' });
  return { key, privateKey };
}
const revoked = (key: AppSigningKey): AppSigningKey => ({ ...key, status: 'revoked' });

async function readSignature(archive: Buffer) {
  const path = await writePackage(archive);
  return readLocalArchiveSignature({ path, sizeBytes: archive.length });
}

it('tells who signed a package, and refuses it once it was changed', async () => {
  const { key, privateKey } = createKey('maker');
  const archive = await packFiles({ 'a.txt': 'text' });
  const signed = signPackage(archive, 'maker', privateKey);
  const trust: SigningTrust = { sourceUrl, keys: [key], revokedKids: new Set() };
  const verify = async (bytes: Buffer, changes: Partial<SigningTrust> = {}) =>
    (await readSignature(bytes)).verify({ ...trust, ...changes });

  expect((await readSignature(signed)).sha256).toBe(sha256(signed));
  expect(await collectEntries(await writePackage(signed), defaultPackageLimits)).toHaveLength(1);
  const source = { kid: 'maker', sourceUrl };
  expect(await verify(signed)).toEqual({ origin: 'official', ...source });
  const unofficial = { origin: 'unofficial', ...source };
  expect(await verify(signed, { keys: [] })).toEqual({ ...unofficial, reason: 'unknown-key' });
  for (const change of [{ revokedKids: new Set(['maker']) }, { keys: [revoked(key)] }]) {
    expect(await verify(signed, change)).toEqual({ ...unofficial, reason: 'revoked-key' });
  }
  for (const bytes of [archive, withComment(archive, 'Made by another tool')]) {
    expect(await verify(bytes)).toEqual({ origin: 'unofficial', reason: 'unsigned' });
  }

  const changed = Buffer.from(signed);
  changed.write('b', changed.indexOf('a.txt'));
  await expect(verify(changed)).rejects.toThrow('NKAPP 签名与归档内容不符。');
  const garbled = withComment(archive, 'nkapp-signature-v1:maker:short');
  await expect(verify(garbled)).rejects.toThrow('NKAPP 签名格式无效。');
});

it('refuses archives whose end is ambiguous', async () => {
  const archive = await packFiles({ 'a.txt': 'text' });
  const invalid = { code: 'APP_PACKAGE_ARCHIVE_INVALID' };
  const extended = Buffer.concat([archive, Buffer.from('more')]);
  await expect(readSignature(extended)).rejects.toMatchObject(invalid);
  await expect(readSignature(Buffer.from('PK'))).rejects.toMatchObject(invalid);
  const path = await writePackage(archive);
  await using handle = await open(path);
  await appendFile(path, 'more');
  const snapshot = { handle, sizeBytes: archive.length };
  await expect(readLocalArchiveSignature(snapshot)).rejects.toThrow('NKAPP ZIP 注释边界无效。');
});

it('accepts only public ES256 keys, each id once', () => {
  const { key, privateKey } = createKey('a');
  expect(parseAppSigningJwks(Buffer.from(JSON.stringify({ keys: [key] })))).toEqual([key]);
  const { d } = privateKey.export({ format: 'jwk' });
  const faults = [
    { d },
    { x: `${key.x}A` },
    { x: `!${key.x.slice(1)}` },
    { y: key.x },
    { kid: '' },
  ];
  for (const fault of [...faults, { alg: 'ES384' }, { status: 'new' }]) {
    expect(() => importAppSigningKey({ ...key, ...fault })).toThrow(
      'Invalid NKAPP public signing key',
    );
  }
  expect(() => parseAppSigningJwks({ keys: [key, revoked(key)] })).toThrow('Duplicate kid');
  for (const directory of [Buffer.from('{'), [], { keys: {} }]) {
    expect(() => parseAppSigningJwks(directory)).toThrow('Invalid NKAPP signing key directory');
  }
});

it('never forgets a key or a revocation', () => {
  const [a, other, b] = [createKey('a').key, createKey('a').key, createKey('b').key];
  const packaged = mergeDirectory(emptyCache(sourceUrl), [a], null);
  expect(mergeDirectory(packaged, [a], null)).toBe(packaged);
  expect(() => mergeDirectory(packaged, [b, other], 1)).toThrow('改变了同一 kid 的公钥材料');
  expect(mergeDirectory(packaged, [other], null)).toMatchObject({
    pinnedKeys: [a],
    conflictingPins: [other],
  });
  const withRevocation = mergeDirectory(packaged, [revoked(a), b], 1);
  const later = mergeDirectory(withRevocation, [a], 2);
  expect(later).toMatchObject({
    fetchedAt: 2,
    keys: [a],
    pinnedKeys: [a, b],
    revokedKids: ['a'],
  });

  const stored = { ...emptyCache(sourceUrl), fetchedAt: 5, keys: [b], pinnedKeys: [other, b] };
  expect(mergeCacheEntries([later, stored])).toEqual({
    ...stored,
    conflictingPins: [a],
    revokedKids: ['a'],
  });

  const read = (record: object, keys = later.keys) =>
    parseCache({ ...later, ...record }, sourceUrl, keys);
  expect(read({})).toEqual(later);
  expect(read({ version: 1 })).toEqual(later);
  for (const record of [{ version: 3 }, { fetchedAt: -1 }, { version: 1, fetchedAt: null }]) {
    expect(() => read(record)).toThrow('Invalid signing key cache metadata');
  }
  for (const record of [{ fetchedAt: null }, { pinnedKeys: [other] }, { conflictingPins: [a] }]) {
    expect(() => read(record)).toThrow('Invalid signing key cache bindings');
  }
});

it('works with the keys it knows while the directory cannot be reached', async () => {
  const [packaged, fetched] = [createKey('packaged').key, createKey('fetched').key];
  const warnings: string[] = [];
  let answer: () => Response = () => Response.json({ keys: [packaged, fetched] });
  let now = 1_000_000_000;
  const cacheDirectory = temporaryDirectory();
  const start = () =>
    new DeviceSigningKeys({
      cacheDirectory,
      url: sourceUrl,
      packaged: { keys: [packaged] },
      fetch: async () => answer(),
      now: () => now,
      log: { warn: (message) => warnings.push(message) },
    });
  expect((await start().getTrust()).keys).toEqual([packaged, fetched]);

  answer = () => new Response('', { status: 503 });
  now += 24 * 3_600_000;
  const keys = start();
  const reports: (readonly string[])[] = [];
  keys.onRevoked((kids) => reports.push(kids));
  expect((await keys.getTrust()).keys).toEqual([packaged, fetched]);
  expect(warnings).toEqual(['NKAPP signing directory unavailable']);

  answer = () => Response.json({ keys: [revoked(fetched)] });
  now += 24 * 3_600_000;
  expect((await keys.getTrust()).revokedKids).toEqual(new Set(['fetched']));
  await keys.getTrust();
  expect(reports).toEqual([['fetched']]);
});

it('asks for revoked keys although the clock was set back', async () => {
  const { key } = createKey('a');
  const cacheDirectory = temporaryDirectory();
  let now = Date.parse('2040-01-01');
  let directory = [key];
  const start = () =>
    new DeviceSigningKeys({
      cacheDirectory,
      url: sourceUrl,
      packaged: { keys: [key] },
      fetch: async () => Response.json({ keys: directory }),
      now: () => now,
      log: { warn: () => {} },
    });
  const running = start();
  await running.getTrust();
  directory = [revoked(key)];
  now = Date.parse('2030-01-01');
  for (const keys of [running, start()]) {
    expect((await keys.getTrust()).revokedKids).toEqual(new Set(['a']));
  }
});

it('trusts the maker, but not everybody whom the market has checked', () => {
  const official = { origin: 'official' } as const;
  expect(resolveTrustLevel('com.nuvikwork.notes', official)).toBe('first-party');
  expect(resolveTrustLevel('com.example.notes', official)).toBe('public');
  expect(resolveTrustLevel('com.nuvikwork.notes', { origin: 'unofficial' })).toBe('public');
  expect(resolveTrustLevel('a', { ...official, authority: 'internal' })).toBe('private');
});
