import Database from '#platform/system/sqlite.ts';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { createChatAggregate } from '../chats/create-chat.ts';
import { getDatabase } from '../db/database.ts';
import { claimImportRecords } from './claim-records.ts';
import { DataImportRecordRepository } from './import-records.ts';
import { findOrCreateImportedProject } from './imported-projects.ts';
import { createPathMover } from './move-paths.ts';

const records = new DataImportRecordRepository();
const source = { sourceInstance: 'halvo', capability: 'tasks' } as const;
const chat = { ...source, entityType: 'chat', sourceId: 'c1' };
const schedule = { ...source, entityType: 'scheduled_task', sourceId: 's1' };

beforeEach(() => void openTestDatabase());

test('a record leads to one target, and belongs to the identity that has imported it', () => {
  runWithTestIdentity(() => {
    expect(records.plan(chat, 'new')).toMatchObject({ targetId: 'new', state: 'planned' });
    expect(() => records.plan(chat, 'other')).toThrow('does not match the existing plan');
    records.commit(chat);
    expect(records.plan(chat, 'new')).toMatchObject({ ...chat, state: 'committed' });
    expect(records.hasRecords('halvo', 'tasks')).toBe(true);
    expect(records.hasRecords('halvo', 'memory')).toBe(false);
  });
  runWithTestIdentity(() => {
    expect(records.get(chat)).toBeUndefined();
    expect(records.hasRecords('halvo', 'tasks')).toBe(false);
  }, 'somebody else');
});

test('a schedule that was found again is bound once', () =>
  runWithTestIdentity(() => {
    const planned = records.plan(schedule, 'lost');
    const rebind = records.prepareRebind(schedule, planned);
    rebind('found');
    expect(records.get(schedule)).toMatchObject({ targetId: 'found', state: 'committed' });
    expect(() => rebind('again')).toThrow('mapping changed before recovery');
    const twin = { ...schedule, sourceId: 's2' };
    const bindTwin = records.prepareRebind(twin, records.plan(twin, 'lost too'));
    expect(() => bindTwin('found')).toThrow('already claimed');
  }));

test('the workspace whose memory came last is known for each source', () =>
  runWithTestIdentity(() => {
    expect(records.getLatestWorkspaceMemory('marlo')).toBeUndefined();
    for (const workspace of ['a', 'b']) records.setLatestWorkspaceMemory('marlo', workspace);
    expect(records.getLatestWorkspaceMemory('marlo')).toBe('b');
    expect(records.getLatestWorkspaceMemory('halvo')).toBeUndefined();
  }));

test('what an identity takes over from shared data counts as imported, and nothing else', () => {
  const source = new Database(':memory:');
  onTestFinished(() => void source.close());
  claimImportRecords(source, testIdentityScope().identityKey);
  const { $client } = getDatabase();
  const schema = "SELECT sql FROM sqlite_schema WHERE name = 'data_import_records'";
  source.exec(String($client.prepare(schema).pluck().get()));
  const insert = source.prepare(`INSERT INTO data_import_records
    (id, source_instance, capability, entity_type, source_id, target_id, state, created_at)
    VALUES (?, ?, 'tasks', 'chat', ?, ?, 'committed', 1)`);
  insert.run('1', 'halvo', 'c1', 'own');
  insert.run('2', 'halvo', 'c2', 'of somebody else');
  insert.run('3', 'identity-import:x', 'c3', 'own');
  runWithTestIdentity(() => {
    createChatAggregate({ chat: { id: 'own' }, subChat: { id: 's' } });
    for (let time = 0; time < 2; time += 1) {
      claimImportRecords(source, testIdentityScope().identityKey);
    }
    const sources = records.listCommitted('halvo', 'tasks', 'chat');
    expect(sources.map(({ sourceId, targetId }) => [sourceId, targetId])).toEqual([['c1', 'own']]);
    expect($client.prepare('SELECT count(*) FROM data_import_records').pluck().get()).toBe(1);
  });
});

test('tasks of one project find it again, however its name was written', () =>
  runWithTestIdentity(() => {
    const ids = [' Sales', 'Sales ', 'Sales'].map(findOrCreateImportedProject);
    expect(new Set(ids).size).toBe(1);
  }));

test.each([
  [
    '/home/sam/sales',
    'See /home/sam/sales, and "/home/sam/sales/a b.md".',
    'See /new, and "/new/a b.md".',
  ],
  ['/home/sam/sales', '在/home/sam/sales目录', '在/new目录'],
  ['/home/sam/sales', '/home/sam/sales-old /home/sam/sales.bak /x/home/sam/sales', undefined],
  ['/home/sam/sales', '/Home/Sam/Sales', undefined],
  [String.raw`C:\Work`, String.raw`c:\work\a\b.md and C:/Work/c.md`, '/new/a/b.md and /new/c.md'],
])('moves paths below %s in "%s"', (from, text, expected = text) => {
  const move = createPathMover(from, '/new');
  expect(move({ parts: [{ text, size: 1 }] })).toEqual({ parts: [{ text: expected, size: 1 }] });
});
