import { cpSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import Database from '#platform/system/sqlite.ts';
import { describe, expect, it, onTestFinished } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { migrationsFolder, openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { searchMessagesGlobal } from '../messages/message-search.ts';
import { appendMessage } from '../messages/message-writes.ts';
import { indexPendingMessages } from '../messages/search-index.ts';
import { modelLevelSetting } from '../settings/model-preferences.ts';
import { getSetting } from '../settings/settings.ts';
import { closeDatabase, getDatabase, initDatabase, prepared } from './database.ts';
import {
  applyMigrations,
  pendingMigrations,
  readAppliedSnapshot,
  readMigrations,
} from './migrations.ts';
import { openApplicationDatabase } from './open-database.ts';
import { repairLegacyAdmissionChatVersion } from './schema-repairs.ts';
import { validateSessionNamespaceSchema } from './session-namespace-contract.ts';
import { tableContract } from './table-contract.ts';

function open(file: string, options?: { repairSchemaDrift: boolean }) {
  const { database, recovery } = openApplicationDatabase(file, migrationsFolder, options);
  initDatabase({ consume: () => database });
  onTestFinished(closeDatabase);
  return recovery;
}

/** Returns the file of a closed database with one chat, after running the statements on it. */
function alteredDatabase(statements: string): string {
  const { $client } = openTestDatabase();
  createTestConversation({ name: 'Report' });
  $client.exec(statements);
  closeDatabase();
  return $client.name;
}

function readAllTables(client: Database.Database): Record<string, unknown[]> {
  const tables = client
    .prepare<[], string>(`SELECT name FROM sqlite_schema WHERE type = 'table'`)
    .pluck()
    .all();
  return Object.fromEntries(
    tables
      .filter((name) => !/^(?:messages_fts|__)/.test(name))
      .map((name) => [name, client.prepare(`SELECT * FROM ${name}`).all()]),
  );
}

function findMessageIds(query: string): string[] {
  indexPendingMessages(Infinity);
  return searchMessagesGlobal({ query, limit: 5 }).map(({ messageId }) => messageId);
}

it('opens a database of the first release with every row, and finds the end of its long messages', () => {
  const released = readMigrations(migrationsFolder).slice(0, 2);
  // Users' databases have recorded these hashes, so the two files must never change.
  expect(released.map(({ hash }) => hash.slice(0, 16))).toEqual([
    '344a6bc03689ecd5',
    '286d1d10a8ec3c40',
  ]);
  const file = path.join(temporaryDirectory(), 'old.db');
  const old = new Database(file);
  applyMigrations(old, released);
  const rows = readFileSync(new URL('test/first-release-rows.sql', import.meta.url), 'utf8');
  old.exec(rows.replaceAll('$owner', `'${testIdentityScope().identityKey}'`));
  const before = readAllTables(old);
  old.close();
  expect(Object.keys(before).filter((table) => before[table]!.length === 0)).toEqual([]);

  expect(open(file)).toBeUndefined();
  expect(readAllTables(getDatabase().$client)).toMatchObject(before);
  runWithTestIdentity(() => {
    expect(getSetting(modelLevelSetting)).toBe('best');
    expect([findMessageIds('budget'), findMessageIds('zanzibar')]).toEqual([['q'], ['a']]);
  });
});

it('applies a missing migration even if it is older than the last one applied', () => {
  const [early, late] = [1, 2].map((time) => ({
    sql: ['SELECT 1;'],
    hash: `h${time}`,
    folderMillis: time,
    bps: true,
  }));
  const client = new Database(':memory:');
  applyMigrations(client, [late!]);
  expect(pendingMigrations(readAppliedSnapshot(client), [early!, late!])).toEqual([early]);
  client.close();
});

it('opens a database in a checkout with Windows line endings, and the other way round', () => {
  const windowsFolder = temporaryDirectory();
  cpSync(migrationsFolder, windowsFolder, { recursive: true });
  for (const name of readdirSync(windowsFolder).filter((each) => each.endsWith('.sql'))) {
    const text = readFileSync(path.join(windowsFolder, name), 'utf8');
    writeFileSync(path.join(windowsFolder, name), text.replaceAll('\n', '\r\n'));
  }
  const file = alteredDatabase('');
  const openIn = (folder: string) => openApplicationDatabase(file, folder).database.$client;
  const client = openIn(windowsFolder);
  // Earlier releases recorded the hash of the file as it was.
  const record = client.prepare('UPDATE __drizzle_migrations SET hash = ? WHERE hash = ?');
  for (const { hash, windowsHash } of readMigrations(windowsFolder)) record.run(windowsHash, hash);
  client.close();
  openIn(migrationsFolder).close();
  expect(readdirSync(path.dirname(file))).toEqual(['test.db']);
});

describe('a database that other migrations have built', () => {
  const foreignHistory = `UPDATE __drizzle_migrations SET hash = 'other';
    ALTER TABLE chats DROP COLUMN chat_type; ALTER TABLE chats ADD chat_type text;
    ALTER TABLE sub_chats ADD colour text DEFAULT 'red';
    CREATE TABLE notebooks (id); INSERT INTO notebooks VALUES (1)`;

  it('is refused and left untouched unless repair is allowed', () => {
    const file = alteredDatabase(foreignHistory);
    const before = readFileSync(file);
    expect(() => open(file)).toThrow('DATABASE_HISTORY_UNKNOWN');
    expect(readFileSync(file).equals(before)).toBe(true);
  });

  it('keeps a chat without a type when repaired, and reports the data that had no place', () => {
    const recovery = open(alteredDatabase(foreignHistory), { repairSchemaDrift: true });
    expect(recovery?.incompleteTables).toEqual(['notebooks', 'sub_chats']);
    expect(readAllTables(getDatabase().$client).chats).toMatchObject([
      { name: 'Report', chat_type: 'task' },
    ]);
  });
});

it.each([
  ['chats_owner', 'DROP INDEX chats_owner', 'invalid index chats_owner'],
  [
    'local_projects',
    `DROP INDEX local_projects_owner; ALTER TABLE local_projects DROP COLUMN session_namespace;
     ALTER TABLE local_projects ADD session_namespace text`,
    'invalid column in local_projects',
  ],
])('refuses a schema in which %s does not separate app modes', (name, statements, reason) => {
  const file = alteredDatabase(statements);
  expect(() => open(file)).toThrow(`SESSION_NAMESPACE_SCHEMA_INVALID: ${name}`);
  const client = new Database(file);
  expect(() => validateSessionNamespaceSchema(client)).toThrow(reason);
  client.close();
});

it('moves a task back that was used while the clock was ahead', () => {
  const start = Math.floor(Date.now() / 1000);
  const file = alteredDatabase(`UPDATE chats SET last_round_started_at = ${start + 86_400}`);
  open(file);
  const { time } = prepared<{ time: number }>(
    'SELECT last_round_started_at AS time FROM chats',
  ).get({})!;
  expect(time - start).toBeLessThan(3600);
});

it('restores a missing search index', () => {
  open(
    alteredDatabase('DROP TABLE messages_fts; UPDATE messages_fts_progress SET indexed_row_id = 9'),
  );
  runWithTestIdentity(() => {
    const message = {
      id: 'm',
      role: 'user' as const,
      parts: [{ type: 'text' as const, text: 'budget' }],
    };
    appendMessage({ ...createTestConversation(), message });
    expect(findMessageIds('budget')).toEqual(['m']);
  });
});

it.each([
  'DROP TABLE knowledge_bases',
  `ALTER TABLE knowledge_bases DROP COLUMN title; ALTER TABLE knowledge_bases DROP COLUMN auto_search;
   ALTER TABLE knowledge_bases DROP COLUMN source`,
])('restores the notebooks as the migrations define them after: %s', (statements) => {
  const file = alteredDatabase(statements);
  const { columns } = tableContract(openTestDatabase().$client, 'knowledge_bases');
  closeDatabase();
  open(file);
  expect(tableContract(getDatabase().$client, 'knowledge_bases').columns).toEqual(columns);
});

it('adds the version column once to a history that has admissions without it', () => {
  const { $client } = openTestDatabase();
  $client.exec('ALTER TABLE chats DROP COLUMN version');
  const { lastAppliedAt } = readAppliedSnapshot($client);
  const results = [1, lastAppliedAt, lastAppliedAt].map((time) =>
    repairLegacyAdmissionChatVersion($client, time),
  );
  expect(results).toEqual([false, true, false]);
});
