import { mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { deployBundledFile, resolveResourceFile, verifyBundledFile } from './bundled-runtime.ts';

test('only a file of the release itself, with the right digest, is put in place', async () => {
  const sha256 = sha256Hex('program');
  const root = temporaryDirectory();
  mkdirSync(path.join(root, 'bin'));
  writeFileSync(path.join(root, 'bin/tool'), 'program');
  symlinkSync(path.join(root, 'bin'), path.join(root, 'link'));
  const cases = { '../x': 'Unsafe', 'bin\\tool': 'Unsafe', 'link/tool': 'link', bin: 'not a file' };
  for (const [file, message] of Object.entries(cases)) {
    await expect(resolveResourceFile(root, file)).rejects.toThrow(message);
  }
  const source = await resolveResourceFile(root, 'bin/tool');
  const installed = temporaryDirectory();
  const destination = path.join(installed, 'tool');
  await expect(deployBundledFile(source, destination, sha256Hex('other'))).rejects.toThrow(
    'checksum',
  );
  expect(readdirSync(installed)).toEqual([]);
  await deployBundledFile(source, destination, sha256);
  expect(await verifyBundledFile(destination, sha256)).toBe(true);
});
