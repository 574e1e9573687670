import {
  existsSync,
  mkdirSync,
  readFileSync,
  readdirSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { buffer } from 'node:stream/consumers';
import { expect, it, onTestFinished, vi } from 'vitest';
import * as tar from 'tar';
import { ZipFile } from 'yazl';
import * as z from 'zod';
import { temporaryDirectory } from '#test/temporary.ts';
import { createFileAtomic, writeFileAtomic } from './atomic-file.ts';
import { downloadToFile, readBoundedBody } from './bounded-body.ts';
import { JsonStateFile } from './json-state-file.ts';
import { choosePartialFile } from './place-new-file.ts';
import { runProgram } from './run-program.ts';
import { ensureTemporaryDirectory } from './temporary-directory.ts';
import { unpackTar, unpackZip } from './unpack.ts';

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
  // The longest name that the file system takes leaves no room for another one that contains it.
  await writeFileAtomic(path.join(directory, '报'.repeat(85)), 'four');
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

it('removes what a killed application has received only in part', async () => {
  const folder = temporaryDirectory();
  const [old, recent] = [await choosePartialFile(folder), await choosePartialFile(folder)];
  writeFileSync(old, 'half');
  writeFileSync(recent, 'still being received');
  writeFileSync(path.join(folder, 'letter.part'), 'the user’s own');
  const yesterday = Date.now() / 1000 - 24 * 3600;
  utimesSync(old, yesterday, yesterday);
  await choosePartialFile(folder);
  expect(readdirSync(folder).toSorted()).toEqual([path.basename(recent), 'letter.part']);
});

it('takes the usual temporary directory if the one of the environment is out of reach', () => {
  vi.stubEnv('TMPDIR', '/dev/null/temporary');
  onTestFinished(() => void vi.unstubAllEnvs());
  ensureTemporaryDirectory();
  expect(tmpdir()).toBe('/tmp');
});

it('reports how a program ended, without throwing', async () => {
  const node = process.execPath;
  expect(
    await runProgram(node, ['-e', 'process.stdin.pipe(process.stdout)'], { input: '$(x)' }),
  ).toMatchObject({
    exitCode: 0,
    stdout: '$(x)',
  });
  expect(await runProgram('/no/such/program', [])).toMatchObject({ exitCode: null });
  expect(await runProgram(node, [], { cwd: node })).toMatchObject({
    exitCode: null,
  });
  const wordy = ['-e', 'console.log("x".repeat(100))'];
  // This time-out is longer than any timer.
  expect(await runProgram(node, wordy, { maxOutput: 10, timeout: 2 ** 40 })).toEqual({
    exitCode: 0,
    stdout: 'x'.repeat(10),
    stderr: '',
    timedOut: false,
    truncated: true,
  });
  const endless = ['-e', 'setInterval(() => {}, 1000)'];
  expect(await runProgram(node, endless, { timeout: 100 })).toMatchObject({
    exitCode: null,
    timedOut: true,
  });
  await expect(
    runProgram(node, endless, { signal: AbortSignal.timeout(100) }),
  ).rejects.toMatchObject({ name: 'TimeoutError' });
});

it('does not wait for a descendant that escapes the kill and holds the output', async () => {
  // A shell starts at once, also on a busy machine.
  const leaveChild = 'setsid sleep 60 & echo $!';
  const result = await runProgram('sh', ['-c', leaveChild], { timeout: 1000 });
  expect(result).toMatchObject({ exitCode: 0, timedOut: true });
  const child = Number(result.stdout);
  // Process 0 would be this test's own group.
  expect(child).toBeGreaterThan(0);
  process.kill(child);
});

it('limits the size of a body and removes a failed download', async () => {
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
  const script = await make({ run: 'echo' }, 0o100755);
  await unpackZip(script, directory, limits);
  expect(statSync(path.join(directory, 'run')).mode & 0o100).toBe(0o100);
  const bad = [
    make({ a: '1', b: '2', c: '3' }),
    make({ a: 'x'.repeat(11) }),
    make({ a: '/etc' }, 0o120777),
    make({ a: '1' }).then((archive) => archive.subarray(0, -30)),
  ];
  for (const archive of bad) {
    await expect(unpackZip(await archive, temporaryDirectory(), limits)).rejects.toThrow(
      'ARCHIVE_REFUSED',
    );
  }
});

it('unpacks tar archives by the same rules', async () => {
  const source = temporaryDirectory();
  mkdirSync(path.join(source, 'top'));
  writeFileSync(path.join(source, 'top/file'), 'hello');
  symlinkSync('/etc', path.join(source, 'link'));
  const unpack = async (name: string, limits = { maxEntries: 2, maxBytes: 10 }) => {
    const file = path.join(temporaryDirectory(), 'archive.tgz');
    tar.create({ file, cwd: source, gzip: true, sync: true }, [name]);
    const directory = temporaryDirectory();
    await unpackTar(file, directory, { ...limits, strip: 1 });
    return readFileSync(path.join(directory, 'file'), 'utf8');
  };
  expect(await unpack('top')).toBe('hello');
  await expect(unpack('link')).rejects.toThrow('ARCHIVE_REFUSED');
  await expect(unpack('top', { maxEntries: 1, maxBytes: 10 })).rejects.toThrow('ARCHIVE_REFUSED');
  await expect(unpack('top', { maxEntries: 2, maxBytes: 4 })).rejects.toThrow('ARCHIVE_REFUSED');
});
