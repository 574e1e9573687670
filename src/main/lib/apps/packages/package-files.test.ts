import { mkdir, symlink, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { expect, it } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { resolveTrustedBundle, resolveTrustedPackageRoot } from './package-files.ts';

it('runs only plain files of the package', async () => {
  const directory = temporaryDirectory();
  const root = path.join(directory, 'app');
  await mkdir(root);
  await writeFile(path.join(root, 'main.mjs'), '');
  await writeFile(path.join(directory, 'outside.mjs'), '');
  await symlink('main.mjs', path.join(root, 'link.mjs'));
  await symlink('..', path.join(root, 'parent'));
  await symlink(root, path.join(directory, 'alias'));

  expect(await resolveTrustedPackageRoot(root)).toBe(root);
  await expect(resolveTrustedPackageRoot('app')).rejects.toThrow('must be an absolute path');
  for (const name of ['alias', 'outside.mjs', 'missing']) {
    const resolution = resolveTrustedPackageRoot(path.join(directory, name));
    await expect(resolution).rejects.toThrow('must be a plain directory');
  }

  const resolve = (file: string) => resolveTrustedBundle(root, file, 'runtime.main');
  expect(await resolve('main.mjs')).toBe(path.join(root, 'main.mjs'));
  const faults = {
    '': 'must be a relative path',
    '/main.mjs': 'must be a relative path',
    '../outside.mjs': 'must stay inside packageRoot',
    '.': 'must stay inside packageRoot',
    'link.mjs': 'must resolve to a plain file',
    'missing.mjs': 'must resolve to a plain file',
    'parent/outside.mjs': 'escapes packageRoot',
  };
  for (const [file, message] of Object.entries(faults)) {
    await expect(resolve(file)).rejects.toThrow(`runtime.main ${message}`);
  }
});
