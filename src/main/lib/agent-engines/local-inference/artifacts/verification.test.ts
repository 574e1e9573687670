import { mkdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { windowsProgram } from '../test/runtime-files.ts';
import type { ArtifactManifest } from './types.ts';
import {
  assertModelLayout,
  assertRuntimeFile,
  isPlainDirectoryChain,
  readPeMachine,
  verifyArtifactFile,
} from './verification.ts';

const expected = { sizeBytes: 5, sha256: sha256Hex('right') };

test('accepts only the expected file, reached without links', async () => {
  const root = temporaryDirectory();
  const write = (name: string, content: string): string => {
    const file = path.join(root, name);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, content);
    return file;
  };
  const file = write('real/file', 'right');
  symlinkSync(path.join(root, 'real'), path.join(root, 'folder-link'));
  symlinkSync(file, path.join(root, 'file-link'));
  expect(await verifyArtifactFile(file, expected)).toBe(true);
  const upperCase = { ...expected, sha256: ` ${expected.sha256.toUpperCase()} ` };
  expect(await verifyArtifactFile(file, upperCase)).toBe(true);
  const refused = [
    write('other', 'wrong'),
    write('longer', 'right!'),
    path.join(root, 'missing'),
    path.join(file, 'below-a-file'),
    path.join(root, 'real'),
    path.join(root, 'file-link'),
    path.join(root, 'folder-link/file'),
  ];
  const accepted = [];
  for (const name of refused) if (await verifyArtifactFile(name, expected)) accepted.push(name);
  expect(accepted).toEqual([]);

  const replacement = write('replacement', 'right');
  const replacing = {
    sizeBytes: 5,
    get sha256() {
      renameSync(replacement, file);
      return expected.sha256;
    },
  };
  expect(await verifyArtifactFile(file, replacing)).toBe(false);
  await expect(verifyArtifactFile(file, expected, AbortSignal.abort())).rejects.toMatchObject({
    name: 'AbortError',
  });
  expect(await isPlainDirectoryChain(path.join(root, 'new/folder'), undefined, true)).toBe(true);
  expect(await isPlainDirectoryChain(path.join(root, 'folder-link/new'), undefined, true)).toBe(
    false,
  );
});

test('tells for which processor a Windows program is made', async () => {
  const root = temporaryDirectory();
  const x64 = windowsProgram('true');
  const arm64 = Buffer.from(x64);
  arm64.writeUInt16LE(0xaa64, 76);
  const farHeader = Buffer.from(x64);
  farHeader.writeUInt32LE(100_000, 60);
  const programs = { x64, arm64, farHeader, short: x64.subarray(0, 63), text: Buffer.alloc(200) };
  const machines: Record<string, unknown> = {};
  for (const [name, content] of Object.entries(programs)) {
    writeFileSync(path.join(root, name), content);
    machines[name] = await readPeMachine(path.join(root, name));
  }
  expect(machines).toEqual({
    x64: 'x64',
    arm64: 'arm64',
    farHeader: null,
    short: null,
    text: null,
  });

  const library = { root, relativePath: 'x64', label: 'Library', sha256: sha256Hex(x64) };
  const check = (changes: object) => assertRuntimeFile({ ...library, ...changes });
  await check({ executableFormat: { kind: 'pe', machine: 'x64' } });
  await expect(check({ executableFormat: { kind: 'pe', machine: 'arm64' } })).rejects.toThrow(
    'Library is not a Windows program for arm64',
  );
  await expect(check({ sizeBytes: 7 })).rejects.toThrow(
    /^Library size mismatch for .*: expected 7, got/,
  );
  await expect(check({ sha256: sha256Hex('') })).rejects.toThrow(/^Library SHA-256 mismatch for /);
  await expect(check({ relativePath: 'none' })).rejects.toThrow(
    /^Library is missing or is not a regular file: /,
  );
  await expect(check({ relativePath: '../x64' })).rejects.toThrow('Path leads out of its folder');
});

test('a model directory holds exactly the files of the model', async () => {
  const root = temporaryDirectory();
  const part = { id: 'one', sourceUrl: 'https://models.example/', ...expected };
  const model = {
    ...part,
    fileName: 'one.gguf',
    additionalFiles: [{ ...part, id: 'two', fileName: 'two.gguf', relativePath: 'parts/Two.gguf' }],
  };
  const check = () => assertModelLayout({ model } as ArtifactManifest, root);
  writeFileSync(path.join(root, 'one.gguf'), 'right');
  await expect(check()).rejects.toThrow('Model artifact set is incomplete');
  mkdirSync(path.join(root, 'parts'));
  writeFileSync(path.join(root, 'parts/Two.gguf'), 'right');
  await check();
  writeFileSync(path.join(root, 'parts/extra'), '');
  await expect(check()).rejects.toThrow('Unexpected model artifact: parts/extra');
});
