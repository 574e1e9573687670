import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import Database from '#platform/system/sqlite.ts';
import { expect, it } from 'vitest';
import { openDatabase } from '#main/lib/apps/agents/database/agent-database.ts';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import { readSourceInventory } from '../../plan/source-inventory.ts';
import { readOldDatabase } from '../../runtime/source-snapshot.ts';
import { company, me, type OldDevice } from '../../runtime/test/device.ts';
import { createDevice, migrate } from '../test/migrate.ts';
import {
  findAppExecutions,
  readAppRuns,
  withAppSessions,
  withSessionParents,
} from './app-sessions.ts';
import { isRowMigratedDatabase } from './shared-items.ts';

/** Writes the data of an application that has a session in one chat of each account. */
function createAppData({ roots }: OldDevice): void {
  const root = path.join(roots.sdkRoot, 'app-data/com.example.mail');
  mkdirSync(path.join(root, 'host'), { recursive: true });
  writeFileSync(path.join(root, 'settings.json'), '{"a":1}');
  const database = openDatabase(path.join(root, 'host/agent.db'), 'com.example.mail');
  const addSession = database.prepare(
    `INSERT INTO agent_sessions (id, kind, status, state_json, revision, created_at, updated_at)
     VALUES (?, 'native', 'active', '{}', 1, '', '')`,
  );
  const bind = database.prepare(
    `INSERT INTO agent_session_native_bindings VALUES (?, 'installation', ?, ?, 'main', NULL, 'accepted')`,
  );
  for (const index of [0, 1]) {
    addSession.run(`s-${index}`);
    bind.run(`s-${index}`, `chat-${index}`, `sub-${index}`);
  }
  database.close();
}

it('applications keep their data, and each account only the sessions of its own chats', async () => {
  const device = createDevice();
  createAppData(device);
  const damaged = path.join(device.roots.sdkRoot, 'app-data/com.example.notes/host/agent.db');
  mkdirSync(path.dirname(damaged), { recursive: true });
  writeFileSync(damaged, 'damaged '.repeat(100));
  const list = () => readdirSync(path.join(device.roots.sdkRoot, 'app-data'), { recursive: true });
  const names = list();
  readOldDatabase(device.roots.userData, (database) =>
    withAppSessions(readSourceInventory(database), database, device.roots.sdkRoot),
  );
  expect(list()).toEqual(names);
  expect(await migrate(device)).toBeUndefined();
  const read = (identityKey: string) => {
    const root = PathManager.hostIdentityRoot(device.roots.sdkRoot, identityKey);
    const folder = path.join(root, 'app-data/com.example.mail');
    const database = new Database(path.join(folder, 'host/agent.db'), { readonly: true });
    const sessions = database.prepare('SELECT id FROM agent_sessions').pluck().all();
    database.close();
    return { sessions, hasSettings: existsSync(path.join(folder, 'settings.json')) };
  };
  expect(read(me)).toEqual({ sessions: ['s-0'], hasSettings: true });
  expect(read(company)).toEqual({ sessions: ['s-1'], hasSettings: false });
});

it.each([
  ['host-agent-responses.db', true],
  ['app-data/host-content.db', true],
  ['app-data/mail/host/agent.db', true],
  ['identities/x/nkapp/app-data/mail/host/agent.db', true],
  ['app-data/mail/agent.db', false],
  ['nkapps-state/other.db', false],
])('%s has rows of several accounts: %s', (name, expected) => {
  expect(isRowMigratedDatabase(name)).toBe(expected);
});

it('runs of applications bind schedules to chats', () => {
  const database = new Database(':memory:');
  expect(readAppRuns(database)).toEqual([]);
  const ext = { agentExecutionOwner: { appId: 'mail', appSessionId: 's' } };
  database.exec(`
    CREATE TABLE app_scheduled_task_runs (run_id, session_id);
    CREATE TABLE app_scheduled_tasks (task_id, app_id);
    CREATE TABLE task_run_logs (id, task_id);
    CREATE TABLE chats (id, ext);
    INSERT INTO app_scheduled_tasks VALUES ('t', 'mail');
    INSERT INTO task_run_logs VALUES ('r1', 't'), ('r2', 't'), ('r3', 't');
    INSERT INTO app_scheduled_task_runs VALUES ('r1', 's'), ('r2', '${'x'.repeat(5000)}'), ('r3', NULL);
    INSERT INTO chats VALUES ('a', '${JSON.stringify(ext)}'), ('b', 'no JSON'), ('c', NULL);
  `);
  const runs = readAppRuns(database);
  expect(runs).toEqual([{ runId: 'r1', taskId: 't', appId: 'mail', sessionId: 's' }]);
  const chats = ['a', 'b', 'c'].map((id) => ({ id }));
  expect(findAppExecutions(database, runs, chats)).toEqual([{ taskId: 't', chatId: 'a' }]);
});

it('sessions tell from which chat another one comes, unless they disagree', () => {
  const chats = [
    { id: 'a', parentChatId: null },
    { id: 'b', parentChatId: 'known' },
  ];
  const entry = { chatId: 'a', parentChatId: 'p' };
  const others = [
    { chatId: 'b', parentChatId: 'p' },
    { chatId: 'a', parentChatId: 'a' },
  ];
  expect(withSessionParents(chats, [entry, entry, ...others])).toEqual([
    { id: 'a', parentChatId: 'p' },
    { id: 'b', parentChatId: 'known' },
  ]);
  expect(() => withSessionParents(chats, [entry, { ...entry, parentChatId: 'q' }])).toThrow(
    'SELECTIVE_NKAPP_SOURCE_CONFLICT',
  );
});
