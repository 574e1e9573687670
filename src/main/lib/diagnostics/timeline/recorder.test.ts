import { readdirSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import fs from 'node:fs/promises';
import path from 'node:path';
import { expect, it } from 'vitest';
import { removeUnfinishedWrites } from '#main/lib/data/paths/unfinished-writes.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { FeedbackDiagnosticRecorder, type RecorderOptions } from './recorder.ts';

const owner = 'someone';
const failure = { kind: 'needs-attention', phase: 'initiate', error: new Error('no') };

function createRecorder(options: Partial<RecorderOptions> = {}) {
  const rootPath = options.rootPath ?? path.join(temporaryDirectory(), 'timelines');
  let time = Date.UTC(2026, 0, 1);
  const recorder = new FeedbackDiagnosticRecorder({
    now: () => (time += 1000),
    persistTimeoutMs: 1000,
    ...options,
    rootPath,
  });
  return { recorder, rootPath };
}

/** A disk that takes no files. */
const fullDisk = {
  ...fs,
  open: () => Promise.reject(Object.assign(new Error('full'), { code: 'ENOSPC' })),
} as typeof fs;

it('keeps the timeline of a feedback over a restart, without anything private', async () => {
  const { recorder, rootPath } = createRecorder();
  const { diagnosticId } = await recorder.start({
    accountScope: owner,
    entrySource: 'a sentence of the user',
  });
  await recorder.updateState(diagnosticId, {
    state: 'sending',
    requestId: '1-a',
    savedLocally: true,
    endpoint: 'https://me:pass@host/feedback?token=x#y',
    jupaOrigin: 'https://files.host/bucket/key',
  });
  await recorder.record(diagnosticId, {
    phase: 'upload_jupa',
    event: 'failed',
    elapsedMs: 12.7,
    attempt: -1,
    error: Object.assign(new Error('PUT /home/me/a.png: Bearer abcdef'), {
      code: 'EPIPE',
      status: 502,
    }),
  });

  const restarted = createRecorder({ rootPath }).recorder;
  const { summary, events } = await restarted.snapshot(diagnosticId, owner);
  expect(summary).toMatchObject({
    endpoint: 'https://host/feedback',
    jupaOrigin: 'https://files.host',
    entrySource: 'unknown',
    requestId: '1-a',
    state: 'sending',
    active: true,
    savedLocally: true,
    storage: 'disk',
  });
  expect(events.map(({ sequence, phase, event }) => [sequence, phase, event])).toEqual([
    [1, 'preparation', 'started'],
    [2, 'upload_jupa', 'failed'],
  ]);
  expect(events[1]).toEqual({
    phase: 'upload_jupa',
    event: 'failed',
    sequence: 2,
    occurredAt: expect.any(String),
    critical: true,
    elapsedMs: 12,
    error: { message: 'PUT [redacted] [redacted]', code: 'EPIPE', status: 502 },
  });
  await expect(restarted.snapshot(diagnosticId, 'other')).rejects.toThrow('scope mismatch');
  await expect(restarted.snapshot('unknown-id', owner)).rejects.toThrow('Unknown diagnostic');
  await expect(restarted.snapshot('../escape', owner)).rejects.toThrow('Invalid diagnostic ID');
});

it('raises a notice for a new failure only, which one page claims and the user dismisses', async () => {
  const { recorder } = createRecorder();
  const { diagnosticId } = await recorder.start({ accountScope: owner });
  const claim = (sequence: number, isWanted = true) =>
    recorder.claim(diagnosticId, sequence, owner, () => isWanted);

  await recorder.fail(diagnosticId, { ...failure, state: 'needs-attention', retryable: true });
  await recorder.fail(diagnosticId, { ...failure, error: 5 });
  expect(await recorder.listFailures(owner)).toMatchObject([
    { diagnosticId, sequence: 1, eventSequence: 3, message: '5', retryable: true },
  ]);
  expect(await claim(1, false)).toBeUndefined();
  expect(await claim(1.5)).toBeUndefined();
  expect(await claim(1)).toMatchObject({ sequence: 1, kind: 'needs-attention' });
  expect(await claim(1)).toBeUndefined();
  await expect(recorder.claim(diagnosticId, 1, 'other', () => true)).rejects.toThrow('mismatch');

  await recorder.fail(diagnosticId, { ...failure, forceNotification: true });
  expect(await claim(1)).toBeUndefined();
  expect(await claim(2)).toMatchObject({ sequence: 2 });
  expect(await recorder.acknowledgeFailure(diagnosticId, 1, owner, () => {})).toBe(false);
  expect(await recorder.acknowledgeFailure(diagnosticId, 2, owner, () => {})).toBe(true);
  expect(await recorder.listFailures(owner)).toEqual([]);

  await recorder.fail(diagnosticId, { ...failure, phase: 'status' });
  expect(await recorder.listFailures(owner)).toHaveLength(1);
  await recorder.updateState(diagnosticId, { state: 'completed' });
  expect(await recorder.listFailures(owner)).toEqual([]);
});

it('applies what happens while older timelines are still being read', async () => {
  const { recorder: first, rootPath } = createRecorder();
  const { diagnosticId } = await first.start({ accountScope: owner });
  let release = (): void => {};
  const held = new Promise<void>((resolve) => (release = resolve));
  const readdir = async (...args: Parameters<typeof fs.readdir>) => {
    await held;
    return fs.readdir(...args);
  };
  const { recorder } = createRecorder({
    rootPath,
    persistTimeoutMs: 1,
    fileSystem: { ...fs, readdir } as typeof fs,
  });
  await recorder.record(diagnosticId, { phase: 'diagnostic', event: 'exported' });
  await recorder.record('not-stored', { phase: 'recovery', event: 'started' });
  release();
  const { events } = await recorder.snapshot(diagnosticId, owner);
  expect(events.map(({ event }) => event)).toEqual(['started', 'exported']);
  await expect(recorder.snapshot('not-stored', owner)).rejects.toThrow('Unknown');
});

it('goes on without the disk, and then keeps only the three newest timelines', async () => {
  const hanging = { ...fs, mkdir: () => new Promise<never>(() => {}) } as unknown as typeof fs;
  for (const fileSystem of [fullDisk, hanging]) {
    const { recorder } = createRecorder({ fileSystem, now: () => 0, persistTimeoutMs: 1 });
    const ids: string[] = [];
    for (let count = 0; count < 5; count += 1) {
      ids.push((await recorder.start({ accountScope: owner })).diagnosticId);
    }
    const found = await Promise.allSettled(ids.map((id) => recorder.snapshot(id, owner)));
    expect(found.map(({ status }) => status)).toEqual([
      'rejected',
      'rejected',
      'fulfilled',
      'fulfilled',
      'fulfilled',
    ]);
  }
});

it('makes room on the disk by removing the oldest timelines that are at rest', async () => {
  const { recorder, rootPath } = createRecorder();
  const start = async () => (await recorder.start({ accountScope: owner })).diagnosticId;
  const active = await start();
  const finished = await start();
  await recorder.updateState(finished, { state: 'completed' });
  await recorder.updateState(finished, { state: 'sending' });
  for (let count = 0; count < 48; count += 1) await start();
  expect(readdirSync(rootPath)).toHaveLength(50);

  const next = await start();
  await eventually(() => readdirSync(rootPath)).toContain(next);
  expect(readdirSync(rootPath)).toContain(active);
  expect(readdirSync(rootPath)).not.toContain(finished);
  const last = await start();
  expect((await recorder.snapshot(last, owner)).summary.storage).toBe('memory');
});

it('follows no link and survives damaged files', async () => {
  const { recorder: first, rootPath } = createRecorder();
  const [kept, damaged, linked] = [
    await first.start({ accountScope: owner }),
    await first.start({ accountScope: owner }),
    await first.start({ accountScope: owner }),
  ].map(({ diagnosticId }) => diagnosticId) as [string, string, string];
  const file = (id: string) => path.join(rootPath, id, 'timeline.json');
  writeFileSync(file(damaged), '{"summary":');
  await fs.rename(file(linked), path.join(rootPath, 'elsewhere'));
  symlinkSync(path.join(rootPath, 'elsewhere'), file(linked));
  const errors: unknown[] = [];
  const { recorder } = createRecorder({ rootPath, onError: (error) => errors.push(error) });
  await expect(recorder.snapshot(linked, owner)).rejects.toThrow('Unknown');
  await expect(recorder.snapshot(damaged, owner)).rejects.toThrow('Unknown');
  expect((await recorder.snapshot(kept, owner)).summary.active).toBe(false);
  expect(errors).toHaveLength(2);
  expect(readdirSync(rootPath)).not.toContain(damaged);
});

it('leaves nothing of writes that were killed', async () => {
  const { recorder, rootPath } = createRecorder();
  const { diagnosticId } = await recorder.start({ accountScope: owner });
  const rename = () => new Promise<never>(() => {});
  const options = { rootPath, persistTimeoutMs: 1, fileSystem: { ...fs, rename } };
  await createRecorder(options).recorder.fail(diagnosticId, failure);
  await createRecorder(options).recorder.start({ accountScope: owner });
  const list = () => readdirSync(rootPath, { recursive: true, encoding: 'utf8' });
  const listUnfinished = () => list().filter((name) => name.endsWith('.tmp'));
  await eventually(listUnfinished).toHaveLength(2);
  for (const name of listUnfinished()) utimesSync(path.join(rootPath, name), 1, 1);

  await removeUnfinishedWrites([rootPath]);
  await createRecorder({ rootPath }).recorder.listFailures(owner);
  expect(list()).toEqual([diagnosticId, path.join(diagnosticId, 'timeline.json')]);
});

it('replaces ids that are taken or could leave the directory', async () => {
  const ids = ['valid-one', 'valid-one', '../../x'];
  const { recorder, rootPath } = createRecorder({ createId: () => ids.shift()! });
  for (let count = 0; count < 4; count += 1) await recorder.start({ accountScope: owner });
  const names = readdirSync(rootPath);
  expect(names).toHaveLength(4);
  expect(names.filter((name) => /^[\da-f-]{36}$/.test(name))).toHaveLength(3);
});
