import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { sha256OfFile } from '#main/lib/system/digest.ts';
import { errorMessage } from '#shared/errors.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { defaultPackageLimits } from '../constants.ts';
import { type PackageFiles, readSamplePackage, writePackage } from '../test/packages.ts';
import { inspectSnapshot } from './inspect.ts';
import { verifyInstalledPackageOrigin } from './installed-origin.ts';

function writeTree(directory: string, files: PackageFiles): void {
  for (const [name, content] of Object.entries(files)) {
    const file = path.join(directory, name);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, content);
  }
}

test.each<[string, (packageRoot: string) => void, string | undefined]>([
  ['as it was', () => {}, undefined],
  ['marked', (root) => writeFileSync(path.join(root, '.nkapp-deleted'), ''), undefined],
  [
    'with another file',
    (root) => writeFileSync(path.join(root, 'dist/more.mjs'), ''),
    'installed-origin-changed',
  ],
  [
    'with another content',
    (root) => writeFileSync(path.join(root, 'manifest.json'), 'x'),
    'installed-origin-changed',
  ],
  [
    'with a link',
    (root) => {
      rmSync(path.join(root, 'dist'), { recursive: true });
      symlinkSync('/tmp', path.join(root, 'dist'));
    },
    'installed-origin-changed',
  ],
])('an installed package %s', async (_name, change, failure) => {
  const files = await readSamplePackage();
  const archive = await writePackage(files);
  const { manifest } = (await inspectSnapshot(archive, defaultPackageLimits)).inspection;
  const packageRoot = temporaryDirectory();
  writeTree(packageRoot, files);
  change(packageRoot);
  const installed = {
    appId: manifest.id,
    archiveSha256: await sha256OfFile(archive),
    manifest,
    packageRoot,
  };
  const verify = (file = archive) =>
    verifyInstalledPackageOrigin(installed, file, {
      unpack: async (_snapshot, directory) => writeTree(directory, files),
    });
  expect(await verify().catch(errorMessage)).toBe(failure);
  await expect(verify('/missing')).rejects.toThrow('installed-origin-unavailable');
});
