import { createHash } from 'node:crypto';
import { rmSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  createNativeSkillCatalogId,
  packageSignature,
  readOrdinarySkillEntryDigest,
} from './fingerprints.ts';
import { markdown, salesKit, writeTree } from './test/plugins.ts';

test('a package signature follows the content and not the connector settings', async () => {
  const kit = writeTree(temporaryDirectory(), salesKit());
  const signature = await packageSignature(kit);
  writeTree(kit, { '.mcp.json': '{}', 'skills/quotes/.mcp.json': '{}' });
  expect(await packageSignature(kit)).toBe(signature);
  writeTree(kit, { 'README.md': '# Other' });
  expect(await packageSignature(kit)).not.toBe(signature);

  const empty = createHash('sha256').update('suite-manifest-v2\0').digest('hex');
  expect(await packageSignature(temporaryDirectory())).toBe(empty);
  // These trees hold the same characters, divided differently.
  const trees: Record<string, string>[] = [{ ab: 'c' }, { a: 'bc' }];
  const [one, other] = trees.map((files) =>
    packageSignature(writeTree(temporaryDirectory(), files)),
  );
  expect(await one).not.toBe(await other);
});

test('a catalogue id does not depend on the order of its skills', () => {
  const a = { folderName: 'a', name: 'x', description: '' };
  const b = { folderName: 'b', name: 'x', description: '' };
  const id = createNativeSkillCatalogId('/skills', [a, b], ['q', 'p']);
  expect(id).toMatch(/^native:[0-9a-f]{64}$/);
  expect(createNativeSkillCatalogId('/skills/', [b, a], ['p', 'q', 'p'])).toBe(id);
  expect(createNativeSkillCatalogId('/skills', [a, b], ['q', 'p'], 'digest')).not.toBe(id);
  expect(createNativeSkillCatalogId('/skills', [a, { ...b, version: '2' }], ['p', 'q'])).not.toBe(
    id,
  );
});

test('an entry digest changes with any skill document and needs all of them', async () => {
  const names = ['a', 'b', 'c', 'd', 'e'];
  const files = names.map((name) => [`${name}/SKILL.md`, markdown({ name })]);
  const skills = writeTree(
    temporaryDirectory(),
    Object.fromEntries(files) as Record<string, string>,
  );
  const read = (folders = names, overrides = {}) =>
    readOrdinarySkillEntryDigest(skills, folders, () => {}, { overrides, log });
  const digest = await read();
  expect(await read([...names, 'a'].toReversed())).toBe(digest);
  const copy = writeTree(temporaryDirectory(), { 'SKILL.md': markdown({ name: 'new' }) });
  expect(await read(names, { c: copy })).not.toBe(digest);
  rmSync(path.join(skills, 'b'), { recursive: true });
  await expect(read()).rejects.toThrow('ENOENT');
  const assertCurrent = (): void => {
    throw new Error('Superseded');
  };
  await expect(readOrdinarySkillEntryDigest(skills, ['a'], assertCurrent, { log })).rejects.toThrow(
    'Superseded',
  );
});
