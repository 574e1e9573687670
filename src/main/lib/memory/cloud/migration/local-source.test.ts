import { linkSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { Lease } from '#main/lib/system/lease.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { readMigrationArchive, writeMigrationArchive } from './archive.ts';
import { legacyMigrationImportance } from './importance.ts';
import { importDailyParts, readSource } from './local-source.ts';
import {
  openRolloutWorkspace,
  readProgress,
  readRejoinChoice,
  saveRejoinChoice,
} from './rollout-workspace.ts';

it.each([
  ['I always reply in English', 'critical'],
  ['Languages: Go', 'critical'],
  ['Do  not call', 'critical'],
  ['他喜欢绿茶', 'critical'],
  ['Fixed a login bug today', 'low'],
  ['Meeting on 2024/3/5', 'low'],
  ['The unresolved case', 'low'],
  ['Mustard is in the fridge', 'normal'],
  ['Order 12024/3/5', 'normal'],
])('takes "%s" as %s', (text, importance) => {
  expect(legacyMigrationImportance(text)).toBe(importance);
});

it('cuts a daily file into the notes of its tasks', () => {
  const block = (id: string) => `<!-- memory-chat:${id} -->\nx\n<!-- /memory-chat:${id} -->`;
  const text = `\n Loose\n\n${block('a')}\n\n${block('b')}\n`;
  const parts = importDailyParts('k', text);
  expect(parts.map(({ session }) => session)).toEqual([
    expect.stringMatching(/^migration_[0-9a-f]{40}$/),
    'a',
    'b',
  ]);
  expect(parts[0]!.memory.split('\n')[1]).toBe(' Loose');
  expect(parts[1]!.memory).toBe(block('a'));
  expect(importDailyParts('k', text)).toEqual(parts);
  const open = '<!-- memory-chat:a -->\nx';
  expect(() => importDailyParts('k', open)).toThrow('invalid_daily_anchors');
  expect(() => importDailyParts('k', block('a') + block('a'))).toThrow('duplicate_daily_session');
});

it('reads plain files only, and only UTF-8', async () => {
  const directory = temporaryDirectory();
  const write = (name: string, text: string | Buffer) =>
    writeFileSync(path.join(directory, name), text);
  write('a.md', '\uFEFFa');
  write('b.md', Buffer.from([0xff]));
  write('c.md', 'c');
  linkSync(path.join(directory, 'c.md'), path.join(directory, 'd.md'));
  symlinkSync('a.md', path.join(directory, 'e.md'));
  expect(await readSource(directory, 'a.md')).toMatchObject({ text: 'a', raw: '\uFEFFa' });
  expect(await readSource(directory, 'missing.md')).toBeUndefined();
  await expect(readSource(directory, 'b.md')).rejects.toThrow('invalid_utf8');
  for (const name of ['c.md', 'e.md']) {
    await expect(readSource(directory, name)).rejects.toThrow('unsafe_source');
  }
});

it('notices an archive that was changed or that belongs to other files', async () => {
  const [state, source] = [temporaryDirectory(), temporaryDirectory()];
  expect(await readMigrationArchive(state, [source])).toBeUndefined();
  const input = { files: { 'MEMORY.md': 'a', 'memory/2026-03-01.md': 'b' } };
  const origin = { sourceDirectory: source, outcome: 'migrated' } as const;
  await writeMigrationArchive(state, input, origin, new Lease());
  expect(await readMigrationArchive(state, [source])).toMatchObject({ outcome: 'migrated' });
  await expect(readMigrationArchive(state, [state])).rejects.toThrow('archive_source_mismatch');
  writeFileSync(path.join(state, 'migration-archive', 'MEMORY.md'), 'c');
  await expect(readMigrationArchive(state, [source])).rejects.toThrow('invalid_archive');
});

it('reads the choice and the progress of a working copy strictly', async () => {
  const root = temporaryDirectory();
  await expect(readRejoinChoice(root)).rejects.toThrow('Invalid rollout workspace directory');
  mkdirSync(path.join(root, 'rollout-local'));
  expect(await readRejoinChoice(root)).toBeUndefined();
  await saveRejoinChoice(root, 'accepted', new Lease());
  expect(await readRejoinChoice(root)).toBe('accepted');
  writeFileSync(path.join(root, 'rollout-local', 'choice'), 'accepted\n');
  await expect(readRejoinChoice(root)).rejects.toThrow('Invalid rollout choice');
  await expect(openRolloutWorkspace(root)).rejects.toThrow('Invalid rollout workspace');

  const file = path.join(root, 'progress.json');
  const save = (next: number) =>
    writeFileSync(file, JSON.stringify({ digest: 'old', id: 'id', next, done: false }));
  save(0);
  expect(await readProgress(file, 'new')).toMatchObject({ digest: 'new', next: 0, done: false });
  save(3);
  expect(await readProgress(file, 'old')).toMatchObject({ id: 'id', next: 3 });
  await expect(readProgress(file, 'new')).rejects.toThrow('migration_progress_mismatch');
});
