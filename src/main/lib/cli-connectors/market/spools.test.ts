import { existsSync, mkdirSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { untilAborted } from '#shared/async/abort.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { CliSpools, validateArgs } from './spools.ts';

const owner = {
  executionScope: 'scope',
  context: { chatId: 'chat', subChatId: 'sub', sessionId: 'a' },
};

test.each([
  [Array.from({ length: 1000 }, () => 'x'), null],
  [Array.from({ length: 1001 }, () => 'x'), 'too many arguments (max 1000)'],
  [['a', 1, 'b\0'], 'argument 1 is not a string'],
  [['a\0', 1], 'argument 0 contains NUL'],
  [['a', 'x'.repeat(131_073)], 'argument 1 exceeds 131072 characters'],
])('%#: arguments are checked in order', (args, expected) => {
  expect(validateArgs(args)).toBe(expected);
});

test('only its owner removes a run, which ends first', async () => {
  const spools = new CliSpools(temporaryDirectory);
  const root = temporaryDirectory();
  const own = new CliSpools(() => root);
  let id = '';
  let hasEnded = false;
  const run = own.run(owner, async ({ runId, signal }) => {
    id = runId;
    await untilAborted(new Promise(() => {}), signal).catch(() => {});
    hasEnded = true;
  });
  await expect.poll(() => id).not.toBe('');
  const stranger = { ...owner, context: { ...owner.context, sessionId: 'b' } };
  expect(await own.removeCliSpool(id, stranger)).toBe(false);
  expect(await own.removeCliSpool('../x')).toBe(false);
  expect(existsSync(path.join(root, id))).toBe(true);
  expect(await own.removeCliSpool(id, owner)).toBe(true);
  expect(hasEnded).toBe(true);
  await run;
  expect(existsSync(path.join(root, id))).toBe(false);
  await spools.cleanupExpiredCliSpools();
});

test('runs that nobody has removed expire after a day', async () => {
  const root = temporaryDirectory();
  const spools = new CliSpools(() => root);
  const now = Date.now();
  const create = (name: string, ageMs: number): string => {
    const directory = path.join(root, name);
    mkdirSync(directory);
    utimesSync(directory, (now - ageMs) / 1000, (now - ageMs) / 1000);
    return directory;
  };
  const day = 24 * 60 * 60_000;
  const old = create('a'.repeat(32), day);
  const young = create('b'.repeat(32), day - 1000);
  const foreign = create('notes', 2 * day);
  writeFileSync(path.join(root, 'c'.repeat(32)), '');
  await spools.cleanupExpiredCliSpools(now);
  expect([old, young, foreign, path.join(root, 'c'.repeat(32))].map(existsSync)).toEqual([
    false,
    true,
    true,
    true,
  ]);
});
