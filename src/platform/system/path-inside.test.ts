import { mkdirSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { resolveInside } from './path-inside.ts';

it.each(['../out', '/etc/passwd', 'link/file', 'a/../../out', 'nul\0byte'])(
  'refuses the path %j',
  async (relative) => {
    const root = temporaryDirectory();
    symlinkSync('/etc', path.join(root, 'link'));
    await expect(resolveInside(root, relative)).rejects.toThrow('PATH_OUTSIDE_ROOT');
  },
);

it('resolves paths below a root, there or not', async () => {
  const root = temporaryDirectory();
  mkdirSync(path.join(root, 'a'));
  expect(await resolveInside(root, 'a/new/file')).toBe(path.join(root, 'a/new/file'));
  expect(await resolveInside(root, '..name')).toBe(path.join(root, '..name'));
});
