import { spawnSync } from 'node:child_process';
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import Database from '#platform/system/sqlite.ts';
import { expect, onTestFinished, test } from 'vitest';
import { removeUnfinishedWrites } from '#main/lib/data/paths/unfinished-writes.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { openDatabaseSnapshot } from './database-snapshot.ts';

function createSource(journalMode: 'wal' | 'delete') {
  const folder = path.join(temporaryDirectory(), 'program');
  mkdirSync(folder);
  const file = path.join(folder, 'source.db');
  const database = new Database(file);
  onTestFinished(() => void database.close());
  database.pragma(`journal_mode = ${journalMode}`);
  database.exec('CREATE TABLE notes (text); CREATE INDEX by_text ON notes (text)');
  const add = database.prepare('INSERT INTO notes VALUES (?)');
  database.transaction(() => {
    for (let index = 0; index < 5000; index += 1) add.run(`${index} ${'x'.repeat(100)}`);
  })();
  return { folder, file, database, directory: path.join(folder, '../copies') };
}

const digestAll = (folder: string) =>
  readdirSync(folder).map((name) => [name, sha256Hex(readFileSync(path.join(folder, name)))]);
const count = (database: Database.Database) =>
  database.prepare('SELECT count(*) FROM notes').pluck().get();

test.each(['wal', 'delete'] as const)(
  'copies a database in journal mode "%s" and changes nothing in its folder',
  async (journalMode) => {
    const { folder, file, database, directory } = createSource(journalMode);
    const openDigests = digestAll(folder);
    {
      await using used = await openDatabaseSnapshot(file, { directory });
      expect(count(used.database)).toBe(5000);
      const [copy] = readdirSync(directory);
      expect(statSync(path.join(directory, copy!)).mode & 0o777).toBe(0o700);
      expect(statSync(path.join(directory, copy!, 'source.db')).mode & 0o777).toBe(0o600);
      database.exec("INSERT INTO notes VALUES ('later')");
      expect(count(used.database)).toBe(5000);
    }
    expect(readdirSync(directory)).toEqual([]);
    database.exec("DELETE FROM notes WHERE text = 'later'");
    expect(openDigests.map(([name]) => name)).toEqual(readdirSync(folder));
    database.close();
    const digests = digestAll(folder);
    await using unused = await openDatabaseSnapshot(file, { directory });
    expect(count(unused.database)).toBe(5000);
    expect(digestAll(folder)).toEqual(digests);
  },
);

test.each(['wal', 'delete'] as const)(
  'reads a database in journal mode "%s" as a crash has left it, and repairs only the copy',
  async (journalMode) => {
    const { folder, database, directory } = createSource(journalMode);
    database.pragma('cache_size = 2');
    database.exec("BEGIN; UPDATE notes SET text = 'unfinished' || text");
    const crashed = path.join(folder, '../crashed');
    cpSync(folder, crashed, { recursive: true });
    rmSync(path.join(crashed, 'source.db-shm'), { force: true });
    const digests = digestAll(crashed);
    expect(digests).toHaveLength(2);
    await using snapshot = await openDatabaseSnapshot(path.join(crashed, 'source.db'), {
      directory,
    });
    expect(count(snapshot.database)).toBe(5000);
    const unfinished = "SELECT text FROM notes WHERE text LIKE 'unfinished%'";
    expect(snapshot.database.prepare(unfinished).all()).toEqual([]);
    expect(digestAll(crashed)).toEqual(digests);
  },
);

test('says why a database cannot be read, and leaves no copy', async () => {
  const { file, database, directory } = createSource('delete');
  const expectCode = async (target: string, code: string) => {
    const options = { directory, lockTimeoutMs: 0 };
    await expect(openDatabaseSnapshot(target, options)).rejects.toMatchObject({ code });
    expect(existsSync(directory) ? readdirSync(directory) : []).toEqual([]);
  };
  database.exec('BEGIN EXCLUSIVE');
  await expectCode(file, 'SOURCE_DATABASE_LOCKED');
  database.exec('ROLLBACK');
  const beside = (name: string) => path.join(path.dirname(file), name);
  symlinkSync(file, beside('link.db'));
  await expectCode(beside('link.db'), 'SOURCE_DATABASE_DAMAGED');
  writeFileSync(beside('text.db'), 'This is no database at all. '.repeat(100));
  await expectCode(beside('text.db'), 'SOURCE_DATABASE_DAMAGED');
  database.close();
  truncateSync(file, 5000);
  await expectCode(file, 'SOURCE_DATABASE_DAMAGED');
  expect(spawnSync('mkfifo', [beside('pipe.db')]).status).toBe(0);
  await expectCode(beside('pipe.db'), 'SOURCE_DATABASE_DAMAGED');
  await expect(openDatabaseSnapshot(beside('none.db'), { directory })).rejects.toThrow('ENOENT');
});

test('reads tables only, since a view in the place of one may never end', async () => {
  const { file, database, directory } = createSource('delete');
  database.exec(`DROP TABLE notes; CREATE VIEW "a""b" AS SELECT 1; CREATE VIEW notes AS
    WITH RECURSIVE endless(text) AS (SELECT 1 UNION ALL SELECT text + 1 FROM endless) SELECT * FROM endless`);
  await using snapshot = await openDatabaseSnapshot(file, { directory });
  expect(() => count(snapshot.database)).toThrow('no such table: notes');
});

test('reads no columns that are computed, which may never end', async () => {
  const { file, database, directory } = createSource('delete');
  // Each row takes seconds.
  database.exec(`CREATE TABLE endless (id INTEGER, text TEXT AS (
      length(replace(hex(zeroblob(100000000)), '0', 'ab'))));
    CREATE INDEX both ON endless (id, text) WHERE id > 1; INSERT INTO endless (id) VALUES (1)`);
  await using snapshot = await openDatabaseSnapshot(file, { directory });
  expect(snapshot.database.prepare('SELECT * FROM endless').all()).toEqual([{ id: 1 }]);
});

test('the next start removes the copy of a killed import', async () => {
  const { file, directory } = createSource('wal');
  await using _killed = await openDatabaseSnapshot(file, { directory });
  for (const name of readdirSync(directory)) utimesSync(path.join(directory, name), 0, 0);
  await removeUnfinishedWrites([path.dirname(directory)]);
  expect(readdirSync(directory)).toEqual([]);
});
