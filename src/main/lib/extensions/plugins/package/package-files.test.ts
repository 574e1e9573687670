import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { SkillPackageCache } from '../../skill-market/install/package-cache.ts';
import { collectPackageFiles } from './package-files.ts';

test('a package has neither links, secrets nor what tools leave behind', async () => {
  const root = temporaryDirectory();
  mkdirSync(path.join(root, 'node_modules/x'), { recursive: true });
  const names = ['SKILL.md', '.env', '.env.local', '.env.example', 'id_rsa', 'server.PEM', 'a.pyc'];
  for (const name of [...names, 'node_modules/x/index.js']) {
    writeFileSync(path.join(root, name), name);
  }
  symlinkSync('/etc/passwd', path.join(root, 'accounts'));
  const list = async (includeSensitive: boolean) =>
    (await collectPackageFiles(root, includeSensitive)).map(({ relative }) => relative);
  expect(await list(false)).toEqual(['.env.example', 'SKILL.md']);
  expect(await list(true)).toHaveLength(6);
});

test('the package cache counts and clears its archives', async () => {
  const directory = path.join(temporaryDirectory(), 'packages');
  const cache = new SkillPackageCache({ getDirectory: () => directory, log });
  const empty = { totalPackages: 0, totalSize: 0, skillCount: 0, packagesBySkill: {} };
  expect(await cache.getCacheStats()).toEqual(empty);
  for (const [id, version] of [
    ['a', '1'],
    ['a', '2'],
    ['b', '../..'],
  ] as const) {
    const file = cache.getPackageCachePath(id, version, 'https://files.example/x/p.zip?token=1');
    expect(path.relative(directory, file).split(path.sep)).toHaveLength(3);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, 'zip');
  }
  expect(() => cache.getPackageCachePath('..', '1', '')).toThrow('Invalid skill ID: ..');
  await cache.clearPackageCache('b');
  expect(await cache.getCacheStats()).toEqual({
    totalPackages: 2,
    totalSize: 6,
    skillCount: 1,
    packagesBySkill: { a: 2 },
  });
  await cache.clearPackageCache();
  expect(await cache.getCacheStats()).toEqual(empty);
});
