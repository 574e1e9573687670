import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  persistSelectiveFailureDiagnostic as persist,
  readLatestArchivedSelectiveFailure as readLatest,
  readSelectiveAttemptDiagnosticAsync as readAttempt,
} from './migration-failures.ts';

const failure = (code: string, frames: string[] = []) => ({ code, errorType: 'Error', frames });
const latestFile = 'diagnostics/latest-failure.json';

it('keeps the first eight distinct failures of a job', async () => {
  const root = temporaryDirectory();
  const codes = Array.from({ length: 9 }, (_, index) => `E${index}`);
  await persist(root, { jobId: '9', at: 1, failures: [failure('E0')], recovery: 'retry' });
  await persist(root, { jobId: '9', at: 2, failures: codes.map((code) => failure(code)) });
  const record = await readAttempt(root, '9');
  expect(record).toMatchObject({ jobId: '9', at: 1, recovery: 'retry' });
  expect(record?.failures.map(({ code }) => code)).toEqual(codes.slice(0, 8));
  await persist(root, { at: 3, failures: [failure('before the job')] });
  expect(await readAttempt(root, '9')).toEqual(record);
  expect(await readAttempt(root, '8')).toBeNull();
});

it('finds the latest job whose record is its own', async () => {
  const root = temporaryDirectory();
  expect(await readLatest(root)).toBeNull();
  for (const jobId of ['9', '10']) await persist(root, { jobId, at: 1, failures: [failure('E')] });
  expect((await readLatest(root))?.jobId).toBe('10');
  const own = readFileSync(path.join(root, 'diagnostics/selective-migration-10.json'));
  for (const name of ['011', '12']) {
    writeFileSync(path.join(root, `diagnostics/selective-migration-${name}.json`), own);
  }
  writeFileSync(path.join(root, 'diagnostics/selective-migration-13.json'), '{');
  expect((await readLatest(root))?.jobId).toBe('10');
  expect(await readAttempt(root, '12')).toBeNull();
});

it('shortens a record that is too large, its repeated frames first', async () => {
  const root = temporaryDirectory();
  const frame = (index: number): string => `${index}${'x'.repeat(9000)}`;
  const stored = async (failures: ReturnType<typeof failure>[]) => {
    await persist(root, { at: 1, failures });
    const text = readFileSync(path.join(root, latestFile), 'utf8');
    const record = JSON.parse(text) as { truncated?: true; failures: { frames: string[] }[] };
    return [record.truncated ?? false, record.failures.map(({ frames }) => frames.length)];
  };
  const repeated = Array.from({ length: 9 }, () => frame(0));
  const distinct = Array.from({ length: 9 }, (_, index) => frame(index));
  expect(await stored([failure('a', [frame(0)])])).toEqual([false, [1]]);
  expect(await stored([failure('a', repeated), failure('b', [frame(1)])])).toEqual([true, [1, 1]]);
  expect(await stored([failure('a', distinct)])).toEqual([true, [1]]);
  const many = distinct.map((each) => failure('a', [each]));
  expect(await stored(many)).toEqual([true, Array.from({ length: 7 }, () => 1)]);
  const huge = failure('a', ['x'.repeat(70_000)]);
  await expect(persist(root, { at: 1, failures: [huge] })).rejects.toThrow(
    'SELECTIVE_DIAGNOSTIC_TOO_LARGE',
  );
});

it('neither writes nor reads through a link', async () => {
  const [root, elsewhere] = [temporaryDirectory(), temporaryDirectory()];
  symlinkSync(elsewhere, path.join(root, 'diagnostics'));
  await expect(persist(root, { at: 1, failures: [failure('a')] })).rejects.toThrow('symlink');
  await expect(readLatest(root)).rejects.toThrow('symlink');
  const other = temporaryDirectory();
  mkdirSync(path.join(other, 'diagnostics'));
  symlinkSync(path.join(elsewhere, 'x'), path.join(other, latestFile));
  await expect(persist(other, { at: 1, failures: [failure('a')] })).rejects.toThrow(
    'CLAIM_UNSAFE_FILE',
  );
});
