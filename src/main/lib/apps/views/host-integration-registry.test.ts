import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { readJson } from './host-integration-registry.ts';

test('reads the registry only from a real file of a bounded size', async () => {
  const root = temporaryDirectory();
  const file = path.join(root, 'real/registry.json');
  mkdirSync(path.dirname(file));
  writeFileSync(file, '{"apps":[]}');
  symlinkSync(file, path.join(root, 'real/link.json'));
  symlinkSync(path.dirname(file), path.join(root, 'linked'));
  expect(await readJson(file, 11)).toEqual({ apps: [] });
  await expect(readJson(file, 10)).rejects.toThrow('file is not trusted');
  await expect(readJson(path.join(root, 'real/link.json'))).rejects.toThrow('file is not trusted');
  await expect(readJson(path.join(root, 'linked/registry.json'))).rejects.toThrow('directory');
});
