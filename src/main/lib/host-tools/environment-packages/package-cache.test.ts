import { readFileSync, writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { silentLogger } from '#shared/logger.ts';
import { startServer } from '#test/http-servers.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { PackageCache } from './package-cache.ts';

test('only verified files and fresh answers of the same identity are reused', async () => {
  let downloads = 0;
  const port = await startServer((_request, response) => response.end(++downloads && 'abc'));
  const directory = temporaryDirectory();
  const cache = new PackageCache({
    getDirectory: () => directory,
    fetch,
    now: () => 0,
    log: silentLogger,
  });
  const names = {
    dependency: 'node',
    platform: 'linux',
    arch: 'x64',
    version: '1',
    fileName: 'n.tgz',
  };
  const pkg = {
    ...names,
    sizeBytes: 3,
    sha256: sha256Hex('abc'),
    downloadUrl: `http://127.0.0.1:${port}`,
  };
  const obtain = (change = {}) => cache.obtain({ ...pkg, ...change }, new AbortController().signal);
  await obtain();
  writeFileSync(await obtain(), 'abd');
  expect(readFileSync(await obtain(), 'utf8')).toBe('abc');
  expect(downloads).toBe(2);
  await expect(obtain({ version: '..' })).rejects.toThrow('version contains');
  await expect(obtain({ sha256: sha256Hex('other') })).rejects.toThrow('DIGEST_MISMATCH');

  cache.writeQueryCache('a', 'ann', pkg);
  cache.writeQueryCache('b', 'ann', { ...pkg, downloadUrlExpiresAt: new Date(1000).toJSON() });
  expect(cache.readQueryCache('b', 'ann')).toBeUndefined();
  expect(cache.readQueryCache('a', 'ann')?.pkg).toBe(pkg);
  expect(cache.readQueryCache('a', 'bob')).toBeUndefined();
});
