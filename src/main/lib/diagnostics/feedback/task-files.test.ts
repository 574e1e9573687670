import { createHash, randomUUID } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { assertFeedbackArchiveDestinationSync } from './attachment-files.ts';
import { FeedbackSubmissionFiles } from './task-files.ts';

const binding = 'ab'.repeat(32);
const active = (): void => {};

async function createTask(images: readonly string[] = ['0.png']) {
  const directory = temporaryDirectory();
  const files = new FeedbackSubmissionFiles(directory, directory);
  const write = (name: string, content = name): string => {
    const file = path.join(directory, name);
    writeFileSync(file, content);
    return file;
  };
  const source = write('source.zip', 'archive');
  const requestId = randomUUID();
  const task = await files.ensureTask(requestId, active, binding);
  const copied = await files.copy(
    task,
    source,
    images.map((name) => write(name)),
  );
  return { directory, files, requestId, task, source, write, ...copied };
}

it('accepts only the files that it has written', async () => {
  const { files, requestId, task, zipPath, imagePaths, directory } = await createTask();
  await files.validate(requestId, zipPath, imagePaths);
  for (const name of ['image-4.jpeg', 'image-5.png', 'image-0.PNG', 'image-0.bmp', 'other.zip']) {
    writeFileSync(path.join(task, name), 'x');
  }
  await files.validate(requestId, zipPath, [path.join(task, 'image-4.jpeg')]);
  symlinkSync(zipPath, path.join(task, 'image-1.png'));
  const refused = ['image-5.png', 'image-0.PNG', 'image-0.bmp', 'image-1.png', 'image-3.gif'];
  for (const name of refused) {
    const attempt = files.validate(requestId, zipPath, [path.join(task, name)]);
    await expect(attempt).rejects.toThrow(/attachment/);
  }
  await expect(files.validate(requestId, path.join(task, 'other.zip'), [])).rejects.toThrow(
    'archive path',
  );
  await expect(files.validate(requestId, zipPath, [path.join(directory, '0.png')])).rejects.toThrow(
    'attachment path',
  );
  expect(() => files.directory('../other')).toThrow('Invalid feedback id');

  const linked = new FeedbackSubmissionFiles(temporaryDirectory());
  const root = path.dirname(path.dirname(linked.directory('one')));
  symlinkSync(directory, root);
  await expect(linked.ensureTask('one')).rejects.toThrow('Unsafe feedback directory');
});

it('verifies the size and the digest of an archive', async () => {
  const { files, zipPath, facts, directory } = await createTask();
  await files.verifyArchive(zipPath, { ...facts, file_sha256: facts.file_sha256.toUpperCase() });
  const link = path.join(directory, 'link.zip');
  symlinkSync(zipPath, link);
  const wrong = [
    { ...facts, file_size: 0 },
    { ...facts, file_size: facts.file_size - 1 },
    { ...facts, file_sha256: facts.file_sha256.slice(1) },
    { ...facts, file_sha256: 'a'.repeat(64) },
  ];
  for (const other of wrong)
    await expect(files.verifyArchive(zipPath, other)).rejects.toThrow(/archive/);
  await expect(files.verifyArchive(link, facts)).rejects.toThrow('has changed');
});

it('deletes its own files, once nobody uses them', async () => {
  const { files, requestId, task } = await createTask();
  writeFileSync(path.join(task, 'notes.txt'), 'x');
  const release = files.lease(requestId);
  await files.cleanup(requestId);
  expect(readdirSync(task)).toHaveLength(4);
  release();
  release();
  await expect.poll(() => readdirSync(task)).toEqual(['notes.txt']);
  const other = await createTask();
  await other.files.cleanup(other.requestId);
  expect(existsSync(other.task)).toBe(false);
});

it('takes over only the files of an interrupted attempt of the same submission', async () => {
  const { files, requestId, task, source } = await createTask();
  await expect(files.ensureTask(requestId)).rejects.toMatchObject({ code: 'EEXIST' });
  await expect(files.ensureTask(requestId, active, 'cd'.repeat(32))).rejects.toThrow('another');
  for (const invalid of [binding.toUpperCase(), binding.slice(1)]) {
    await expect(files.ensureTask(randomUUID(), active, invalid)).rejects.toThrow('binding');
  }
  await files.ensureTask(requestId, active, binding);
  await files.copy(task, source, []);
  expect(readdirSync(task).toSorted()).toEqual(['.remote-log-owner', 'diagnose.zip']);

  // A crash has interrupted the first write.
  const torn = randomUUID();
  const directory = files.directory(torn);
  mkdirSync(directory);
  writeFileSync(path.join(directory, '.remote-log-owner'), binding);
  truncateSync(path.join(directory, '.remote-log-owner'), 10);
  await files.ensureTask(torn, active, binding);
  await expect(files.ensureTask(torn, active, 'cd'.repeat(32))).rejects.toThrow('another feedback');

  const stopped = randomUUID();
  let checks = 0;
  const stop = (): void => {
    checks += 1;
    if (checks > 3) throw new Error('signed out');
  };
  await expect(files.ensureTask(stopped, stop, binding)).rejects.toThrow('signed out');
  expect(existsSync(files.directory(stopped))).toBe(false);
});

it('moves the archives of earlier releases, and nothing else', async () => {
  const { files, write, directory } = await createTask();
  const file_sha256 = createHash('sha256').update('old').digest('hex');
  const facts = { file_size: 3, file_sha256 };
  const move = (file: string, other = facts) => files.migrateLegacy('old', file, other);
  for (const name of ['dovriwork-diagnostic-2024-01-02.zip', 'diagnostic.zip']) {
    expect(await move(write(name, 'old'))).toBeUndefined();
  }
  const name = 'dovriwork-diagnostic-2024-01-02T03-04-05.zip';
  mkdirSync(path.join(directory, 'sub'));
  expect(await move(write(`sub/${name}`, 'old'))).toBeUndefined();
  expect(await move(path.join(directory, name))).toBeUndefined();
  const file = write(name, 'old');
  await expect(move(file, { ...facts, file_size: 4 })).rejects.toThrow('has changed');
  const moved = await move(file);
  expect(moved).toBe(path.join(files.directory('old'), 'diagnose.zip'));
  expect(await move(file)).toBe(moved);
});

it('keeps stored archives from being overwritten by a copy', async () => {
  const { zipPath, task, directory } = await createTask();
  const link = path.join(directory, 'link');
  symlinkSync(task, link);
  const check =
    (target: string, stored = zipPath) =>
    () =>
      assertFeedbackArchiveDestinationSync(stored, target);
  for (const target of [
    zipPath,
    `${task}/../${path.basename(task)}/diagnose.zip`,
    `${link}/diagnose.zip`,
  ]) {
    expect(check(target)).toThrow('cannot be overwritten');
  }
  expect(check(`${link}/missing.zip`, `${task}/missing.zip`)).toThrow('cannot be overwritten');
  expect(check(path.join(directory, 'diagnose.zip'))).not.toThrow();
});
