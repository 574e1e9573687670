import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import type { AppDatabase } from '#main/lib/data/db/database.ts';
import { openTestDatabase } from '#test/database.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { identityClaimJobs } from '../ledger/schema.ts';
import { finishMovesSync, hasUnfinishedMoves, stageMove } from './staged-moves.ts';

function openPublishedJob(): AppDatabase {
  const database = openTestDatabase();
  const facts = { sourceId: 's', planVersion: 3, createdAt: 1 };
  database
    .insert(identityClaimJobs)
    .values({ jobId: '1', claimTrigger: 'selective_confirmed', state: 'published', ...facts })
    .run();
  return database;
}

it('places what was copied, and replaces nothing', () => {
  const database = openPublishedJob();
  const root = temporaryDirectory();
  const copy = (name: string): void => {
    const staged = stageMove(database, '1', path.join(root, name));
    mkdirSync(staged);
    writeFileSync(path.join(staged, 'report.md'), 'Old');
  };
  for (const name of ['free', 'opened', 'used']) copy(name);
  // Showing a task creates its folder.
  mkdirSync(path.join(root, 'opened'));
  mkdirSync(path.join(root, 'used'));
  writeFileSync(path.join(root, 'used/report.md'), 'New');
  // What the link names may be placed after it.
  symlinkSync('later', stageMove(database, '1', path.join(root, 'link')));

  finishMovesSync(database);
  const names = readdirSync(root).toSorted();
  expect(names).toEqual(['free', 'link', 'opened', 'used', 'used (2)']);
  const read = (name: string) => readFileSync(path.join(root, name, 'report.md'), 'utf8');
  expect(['opened', 'used', 'used (2)'].map(read)).toEqual(['Old', 'New', 'Old']);
  expect(hasUnfinishedMoves(database)).toBe(false);
});

it('does not stop a start if the disk is full', () => {
  const database = openPublishedJob();
  const target = path.join(temporaryDirectory(), 'report.md');
  writeFileSync(stageMove(database, '1', target), 'Old');
  database.$client.pragma('query_only = ON');
  finishMovesSync(database);
  expect(readFileSync(target, 'utf8')).toBe('Old');
});
