import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, it } from 'vitest';
import { migrationsFolder, openTestDatabase } from '#test/database.ts';
import { createTestConversation } from '#test/conversation.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { getAllMessagesBySubChat } from '../messages/message-lookups.ts';
import { searchMessagesGlobal } from '../messages/message-search.ts';
import { appendMessages } from '../messages/message-writes.ts';
import { indexPendingMessages } from '../messages/search-index.ts';
import { reportDatabaseFailure } from './damage.ts';
import { closeDatabase, getDatabase, initDatabase } from './database.ts';
import { openApplicationDatabase } from './open-database.ts';

describe('updates', () => {
  const versions = [
    `CREATE TABLE parents (id integer PRIMARY KEY);
     CREATE TABLE children (parent integer REFERENCES parents(id) ON DELETE CASCADE);
     INSERT INTO parents VALUES (1); INSERT INTO children VALUES (1)`,
    // The migration generator rebuilds a table in this way.
    `CREATE TABLE new_parents (id integer PRIMARY KEY, name text);
     INSERT INTO new_parents (id) SELECT id FROM parents;
     DROP TABLE parents;
     ALTER TABLE new_parents RENAME TO parents`,
    `DELETE FROM parents`,
  ];

  function migrationsUpTo(version: number): string {
    const folder = temporaryDirectory();
    mkdirSync(path.join(folder, 'meta'));
    const entries = versions.slice(0, version).map((text, index) => {
      writeFileSync(path.join(folder, `${index}.sql`), text);
      return { idx: index, when: index + 1, tag: String(index), breakpoints: true };
    });
    writeFileSync(path.join(folder, 'meta/_journal.json'), JSON.stringify({ entries }));
    return folder;
  }

  it('keep the rows that refer to a rebuilt table, and a copy from before', () => {
    const file = path.join(temporaryDirectory(), 'a.db');
    writeFileSync(file, '');
    const open = (version: number) => {
      const { database } = openApplicationDatabase(file, migrationsUpTo(version));
      const children = database.$client.prepare('SELECT count(*) FROM children').pluck().get();
      database.$client.close();
      return children;
    };
    expect(open(1)).toBe(1);
    expect(readdirSync(path.dirname(file))).toEqual(['a.db']);
    expect(open(2)).toBe(1);
    expect(readdirSync(path.dirname(file))).toEqual(['a.db', 'a.db.before-update']);
    expect(() => open(3)).toThrow('DATABASE_MIGRATION_BROKE_REFERENCES');
    expect(open(2)).toBe(1);
  });
});

it('keeps the rows of a development database whose migrations were rewritten', () => {
  const file = openTestDatabase().$client.name;
  const conversation = createTestConversation();
  const message = {
    id: 'a',
    role: 'user' as const,
    parts: [{ type: 'text' as const, text: 'Hi' }],
  };
  runWithTestIdentity(() => appendMessages({ ...conversation, messages: [message] }));
  const { $client } = getDatabase();
  $client.exec(`UPDATE __drizzle_migrations SET hash = 'other', created_at = id;
    DROP TABLE task_run_logs; ALTER TABLE chats DROP COLUMN wecom_user_id`);
  closeDatabase();

  const { database, recovery } = openApplicationDatabase(file, migrationsFolder, {
    repairSchemaDrift: true,
  });
  initDatabase({ consume: () => database });
  expect(recovery).toBeUndefined();
  runWithTestIdentity(() => {
    expect(getAllMessagesBySubChat(conversation.subChatId)).toMatchObject([message]);
  });
  createTestConversation({ wecomUserId: 'new column' });
  expect(database.$client.pragma('foreign_key_check')).toEqual([]);
});

describe('a damaged database', () => {
  const countMessages = 2000;

  /** Creates and closes a database of many pages. Returns its file and its conversations. */
  function fillDatabase(): { file: string; subChatIds: string[] } {
    const file = openTestDatabase().$client.name;
    const subChatIds = Array.from({ length: 4 }, () => {
      const conversation = createTestConversation();
      const messages = Array.from({ length: countMessages / 4 }, (_, index) => ({
        id: String(index),
        role: 'user' as const,
        parts: [{ type: 'text' as const, text: `budget ${'x'.repeat(index % 900)}` }],
      }));
      runWithTestIdentity(() => appendMessages({ ...conversation, messages }));
      return conversation.subChatId;
    });
    closeDatabase();
    return { file, subChatIds };
  }

  function damage(file: string, from: number, to: number): void {
    writeFileSync(file, readFileSync(file).fill('?', from, to));
  }

  function reopen(file: string) {
    const { database, recovery } = openApplicationDatabase(file, migrationsFolder);
    initDatabase({ consume: () => database });
    return recovery;
  }

  it('is rebuilt from its readable rows, including the search index', () => {
    const { file, subChatIds } = fillDatabase();
    const middle = Math.floor(statSync(file).size / 4096 / 2) * 4096;
    damage(file, middle, middle + 3 * 4096);
    const damaged = readFileSync(file);
    const recovery = reopen(file);

    expect(recovery).toMatchObject({ incompleteTables: ['messages'] });
    expect(readFileSync(recovery!.keptFile).equals(damaged)).toBe(true);
    const { $client } = getDatabase();
    expect($client.pragma('integrity_check', { simple: true })).toBe('ok');
    expect($client.pragma('foreign_key_check')).toEqual([]);
    runWithTestIdentity(() => {
      const left = subChatIds.flatMap((subChatId) => getAllMessagesBySubChat(subChatId)).length;
      expect(left).toBeGreaterThan(countMessages - 50);
      expect(left).toBeLessThan(countMessages);
      indexPendingMessages(Infinity);
      expect(searchMessagesGlobal({ query: 'budget', limit: 10 })).toHaveLength(12);
    });
    closeDatabase();
    expect(reopen(file)).toBeUndefined();
  });

  it('is repaired at the next start when the damage shows while it is used', () => {
    const { file } = fillDatabase();
    reopen(file);
    expect(reportDatabaseFailure(new Error('SQLITE_BUSY'))).toBe(false);
    expect(reportDatabaseFailure(Object.assign(new Error(), { code: 'SQLITE_CORRUPT' }))).toBe(
      true,
    );
    closeDatabase();
    expect(reopen(file)).toMatchObject({ incompleteTables: [] });
    closeDatabase();
    expect(reopen(file)).toBeUndefined();
  });

  it('loses no rows when only its first page is corrupt', () => {
    const { file } = fillDatabase();
    damage(file, 0, 4096);
    expect(reopen(file)).toMatchObject({ incompleteTables: [] });
    const count = getDatabase().$client.prepare('SELECT count(*) FROM messages').pluck().get();
    expect(count).toBe(countMessages);
  });

  it('is kept even when it is completely unreadable', () => {
    const { file } = fillDatabase();
    damage(file, 0, statSync(file).size);
    const damaged = readFileSync(file);
    const recovery = reopen(file);
    expect(recovery?.savedRows).toBe(0);
    expect(readFileSync(recovery!.keptFile).equals(damaged)).toBe(true);
    expect(readdirSync(path.dirname(file)).filter((name) => name.includes('repaired'))).toEqual([]);
    createTestConversation();
  });
});
