import { expect, it } from 'vitest';
import { findMigrationProblems } from './migration-problems.ts';

const table = 'CREATE TABLE notes (id integer PRIMARY KEY, body text);';
const trigger = 'CREATE TRIGGER `audit` AFTER DELETE ON notes BEGIN SELECT 1; END;';

it.each([
  [
    'an appended column',
    ['CREATE TABLE notes (id integer PRIMARY KEY);', 'ALTER TABLE notes ADD body text;'],
    [],
  ],
  [
    'a missing column',
    ['CREATE TABLE notes (id integer PRIMARY KEY);'],
    [/^Only in the schema: notes .*body/],
  ],
  [
    'a stale index',
    [table, 'CREATE INDEX old ON notes (body);'],
    [/^Only in the migrations: notes .*old/],
  ],
  ['a trigger lost in a rebuild', [table, trigger, 'DROP TABLE notes;', table], [/trigger audit$/]],
  ['a trigger dropped on purpose', [table, trigger, 'DROP TRIGGER `audit`;'], []],
])('compares the schema with migrations that have %s', (_case, statements, expected) => {
  const migrations = statements.map((sql, index) => ({
    sql: [sql],
    hash: String(index),
    folderMillis: index,
    bps: true,
  }));
  expect(findMigrationProblems([table], migrations)).toEqual(
    expected.map((line) => expect.stringMatching(line)),
  );
});
