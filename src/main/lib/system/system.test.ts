import {
  existsSync,
  mkdirSync,
  readFileSync,
  readdirSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { buffer } from 'node:stream/consumers';
import { expect, it } from 'vitest';
import { ZipFile } from 'yazl';
import * as z from 'zod';
import { temporaryDirectory } from '#test/temporary.ts';
import { createFileAtomic, writeFileAtomic } from './atomic-file.ts';
import { downloadToFile, readBoundedBody } from './bounded-body.ts';
import { JsonStateFile } from './json-state-file.ts';
import { resolveInside } from '#platform/system/path-inside.ts';
import { runProgram } from './run-program.ts';
import { unpackZip } from './unpack.ts';

it('replaces files privately and creates them only once', async () => {
  const directory = temporaryDirectory();
  const file = path.join(directory, 'secret');
  expect(await createFileAtomic(file, 'one')).toBe(true);
  expect(await createFileAtomic(file, 'two')).toBe(false);
  expect(readFileSync(file, 'utf8')).toBe('one');
  await writeFileAtomic(file, 'three');
  expect(readFileSync(file, 'utf8')).toBe('three');
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(readdirSync(directory)).toEqual(['secret']);
});

it('keeps every change of a state file and never overwrites a damaged one', async () => {
  const file = path.join(temporaryDirectory(), 'deep/state.json');
  const schema = z.object({ count: z.number() });
  const state = new JsonStateFile({ file, schema, initial: () => ({ count: 0 }) });
  const add = () => state.update(({ count }) => ({ count: count + 1 }));
  await Promise.all([add(), add(), add()]);
  expect(await state.read()).toEqual({ count: 3 });
  writeFileSync(file, '{"count": ');
  await expect(add()).rejects.toThrow('damaged');
  expect(readFileSync(file, 'utf8')).toBe('{"count": ');
});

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

it('runs programs to their end, whatever it is', async () => {
  const node = process.execPath;
  expect(
    await runProgram(node, ['-e', 'process.stdin.pipe(process.stdout)'], { input: '$(x)' }),
  ).toMatchObject({
    exitCode: 0,
    stdout: '$(x)',
  });
  expect(await runProgram('/no/such/program', [])).toMatchObject({ exitCode: null });
  const endless = ['-e', 'console.log("x".repeat(100)); setInterval(() => {}, 1000)'];
  expect(await runProgram(node, endless, { timeout: 500, maxOutput: 10 })).toEqual({
    exitCode: null,
    stdout: 'x'.repeat(10),
    stderr: '',
    timedOut: true,
    truncated: true,
  });
  await expect(
    runProgram(node, endless, { signal: AbortSignal.timeout(100) }),
  ).rejects.toMatchObject({ name: 'TimeoutError' });
});

it('takes no more of a body than allowed and keeps no broken download', async () => {
  const file = path.join(temporaryDirectory(), 'download');
  await expect(readBoundedBody(new Response('12345'), 4)).rejects.toThrow('BODY_TOO_LARGE');
  const download = downloadToFile(new Response('12345'), file, {
    maxBytes: 9,
    sha256: 'f'.repeat(64),
  });
  await expect(download).rejects.toThrow('DOWNLOAD_DIGEST_MISMATCH');
  expect(existsSync(file)).toBe(false);
});

it('unpacks archives within their limits and refuses links', async () => {
  const limits = { maxEntries: 2, maxBytes: 10 };
  const make = (entries: Record<string, string>, mode?: number) => {
    const zip = new ZipFile();
    for (const [name, text] of Object.entries(entries))
      zip.addBuffer(Buffer.from(text), name, { mode });
    zip.end();
    return buffer(zip.outputStream);
  };
  const directory = temporaryDirectory();
  expect(await unpackZip(await make({ 'a/b.txt': 'hello' }), directory, limits)).toEqual([
    'a/b.txt',
  ]);
  expect(readFileSync(path.join(directory, 'a/b.txt'), 'utf8')).toBe('hello');
  const bad = [
    make({ a: '1', b: '2', c: '3' }),
    make({ a: 'x'.repeat(11) }),
    make({ a: '/etc' }, 0o120777),
  ];
  for (const archive of bad) {
    await expect(unpackZip(await archive, temporaryDirectory(), limits)).rejects.toThrow(
      'ARCHIVE_REFUSED',
    );
  }
});
