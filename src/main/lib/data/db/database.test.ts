import { chmodSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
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
import { listOrdinaryTasks } from '../sidebar/sidebar-tasks.ts';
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

  type Roots = Record<'chats' | 'messages', number>;
  it.each<[string, (roots: Roots, file: Buffer) => number]>([
    ['the root of the tasks', ({ chats }) => chats],
    ['the root of the messages', ({ messages }) => messages],
    ['the newest tasks', ({ chats }, file) => file.readUInt32BE((chats - 1) * 4096 + 8)],
    ['a part of the schema', (_roots, file) => file.readUInt32BE(108)],
  ])('loses no task or owner with %s', (_name, findPage) => {
    const { $client } = openTestDatabase();
    const addTasks = (owner: string, count: number) =>
      Array.from({ length: count }, () => {
        const conversation = createTestConversation({ name: 'Task', owner });
        const parts = [{ type: 'text' as const, text: 'x'.repeat(500) }];
        const messages = [{ id: 'q', role: 'user' as const, parts }];
        runWithTestIdentity(() => appendMessages({ ...conversation, messages }), owner);
        return conversation.subChatId;
      });
    const subChatIds = { private: addTasks('private', 40), company: addTasks('company', 5) };
    const roots = $client
      .prepare<[], [string, number]>('SELECT name, rootpage FROM sqlite_schema')
      .raw()
      .all();
    const file = $client.name;
    closeDatabase();
    chmodSync(file, 0o600);
    const start = (findPage(Object.fromEntries(roots) as Roots, readFileSync(file)) - 1) * 4096;
    damage(file, start, start + 4096);

    expect(reopen(file)).toBeDefined();
    expect(statSync(file).mode & 0o777).toBe(0o600);
    // The next repair needs the list of parents that comes with it.
    expect(getDatabase().$client.pragma('auto_vacuum', { simple: true })).toBe(2);
    for (const [owner, own] of Object.entries(subChatIds)) {
      runWithTestIdentity(() => {
        expect(listOrdinaryTasks(100)).toHaveLength(own.length);
        expect(own.flatMap((subChatId) => getAllMessagesBySubChat(subChatId))).toHaveLength(
          own.length,
        );
      }, owner);
    }
  });

  it('keeps its rows in place when only the search index is corrupt', () => {
    const { file } = fillDatabase();
    const breakIndex = () => {
      reopen(file);
      indexPendingMessages(Infinity);
      const { $client } = getDatabase();
      $client
        .unsafeMode()
        .exec(`UPDATE messages_fts_data SET block = x'0000000000ff' WHERE id > 10`);
    };
    const search = () => searchMessagesGlobal({ query: 'budget', limit: 10 });
    runWithTestIdentity(() => {
      breakIndex();
      expect(search()).not.toEqual([]);
      closeDatabase();
      breakIndex();
      closeDatabase();
      expect(reopen(file)).toBeUndefined();
      expect(search()).not.toEqual([]);
    });
    expect(readdirSync(path.dirname(file)).filter((name) => name.includes('damaged'))).toEqual([]);
  });
});
