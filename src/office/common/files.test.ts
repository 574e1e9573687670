import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { assertOpensInExcel, writeOutputFile } from './files.ts';

it('waits for a virus scanner, which keeps Windows from replacing a file', () => {
  const target = path.join(temporaryDirectory(), 'report.docx');
  writeFileSync(target, 'old');
  let attempts = 0;
  const rename: typeof renameSync = (from, to) => {
    attempts += 1;
    if (attempts > 2) return renameSync(from, to);
    throw Object.assign(new Error('operation not permitted'), { code: 'EPERM' });
  };
  writeOutputFile(target, Buffer.from('new'), rename);
  expect(readFileSync(target, 'utf8')).toBe('new');
});

it('refuses a path that is too long for Excel on Windows', () => {
  const check = (length: number, type = 'xlsx', platform = 'win32') =>
    assertOpensInExcel(`${'a'.repeat(length - 1 - type.length)}.${type}`, platform);
  expect(() => check(221)).toThrow('3 characters shorter');
  check(218);
  check(221, 'docx');
  check(221, 'xlsx', 'linux');
});

it('names the folder that cannot be written, and not the temporary file', () => {
  const folder = temporaryDirectory();
  const refuse = (source: unknown) => {
    throw Object.assign(new Error(`EACCES: permission denied, rename '${String(source)}'`), {
      code: 'EACCES',
    });
  };
  const save = () => writeOutputFile(path.join(folder, 'report.docx'), Buffer.from('new'), refuse);
  expect(save).toThrow(`'${folder}'`);
});
