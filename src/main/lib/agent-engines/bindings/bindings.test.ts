import path from 'node:path';
import Database from '#platform/system/sqlite.ts';
import { expect, onTestFinished, test } from 'vitest';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { silentLogger } from '#shared/logger.ts';
import { createTestEngines } from '../test/engines.ts';
import { parseEngineSessionBinding, parseEngineSessionCandidate } from './binding-records.ts';
import {
  EngineSessionBindingConflictError,
  EngineSessionBindingRepository,
} from './binding-repository.ts';
import {
  type BindingRequest,
  EngineSessionBindingService,
  NativeHistoryBusyError,
} from './binding-service.ts';

async function setUp() {
  const { directory, asUser, routes } = await createTestEngines();
  getDatabase().update(subChats).set({ sessionId: 'host' }).run();
  const storageNamespace = path.join(directory, 'native.db');
  const native = new Database(storageNamespace);
  onTestFinished(() => void native.close());
  native.exec('CREATE TABLE session (id, parent_id, permission, project_id, directory)');
  native.exec('CREATE TABLE permission (project_id)');
  native.prepare("INSERT INTO session VALUES ('ses_1', NULL, NULL, 'project', ?)").run(directory);
  const request: BindingRequest = {
    subChatId: 'sub-chat',
    hostSessionId: 'host',
    storageNamespace,
    workingDirectory: directory,
    executionLocationKey: 'local',
    historyCompatibilityKey: 'key',
    artifactIdentity: 'build',
  };
  const repository = new EngineSessionBindingRepository();
  const state = { owner: 'ann' };
  const service = new EngineSessionBindingService({
    repository,
    getOwnerScopeKey: () => state.owner,
    log: silentLogger,
  });
  const prepare = (changes?: Partial<BindingRequest>) =>
    asUser(() => service.prepare({ ...request, ...changes }));
  const bind = (): void =>
    asUser(() => {
      const prepared = prepare();
      prepared.attach('ses_1');
      expect(prepare().resumeSessionId).toBeUndefined();
      prepared.confirm();
    });
  return { asUser, routes, native, request, repository, service, state, prepare, bind };
}

test('the user may choose the same model again while the engine starts', async () => {
  const { asUser, routes, prepare } = await setUp();
  const { route } = await asUser(() => routes.resolveSessionRoute('sub-chat'));
  const prepared = prepare();
  await asUser(() => routes.switchModel({ subChatId: 'sub-chat', targetModeKey: route.modeKey }));
  asUser(() => prepared.attach('ses_1'));
  asUser(() => prepared.confirm());
  expect(prepare().resumeSessionId).toBe('ses_1');
});

test('a native session is resumed only while it is confirmed, unchanged and without grants', async () => {
  const { asUser, native, service, state, prepare, bind } = await setUp();
  bind();
  expect(prepare().resumeSessionId).toBe('ses_1');
  for (const changes of [
    { workingDirectory: '/' },
    { hostSessionId: 'other' },
    { historyCompatibilityKey: 'new' },
  ]) {
    expect(prepare(changes).resumeSessionId).toBeUndefined();
  }
  state.owner = 'bob';
  expect(prepare().resumeSessionId).toBeUndefined();
  state.owner = 'ann';
  native.exec("INSERT INTO permission VALUES ('project')");
  expect(prepare().resumeSessionId).toBeUndefined();
  native.exec('DELETE FROM permission');
  asUser(() => service.invalidate('sub-chat'));
  expect(prepare().resumeSessionId).toBeUndefined();
});

test('a stale save is refused, and a failed one is kept in memory', async () => {
  const { asUser, repository, prepare, bind } = await setUp();
  const stale = asUser(() => repository.read('sub-chat'))!;
  const database = getDatabase().$client;
  database.exec(
    "CREATE TEMP TRIGGER full BEFORE UPDATE ON sub_chats BEGIN SELECT RAISE(ABORT, 'full'); END",
  );
  bind();
  expect(asUser(() => repository.read('sub-chat'))?.binding).toBeUndefined();
  expect(prepare().resumeSessionId).toBe('ses_1');

  database.exec('DROP TRIGGER full');
  asUser(() => prepare().attach('ses_1'));
  expect(() => asUser(() => repository.save(stale, {}))).toThrow(EngineSessionBindingConflictError);
  const { binding } = asUser(() => repository.read('sub-chat'))!;
  expect(binding).toMatchObject({ historyState: 'ready' });
  expect(parseEngineSessionBinding({ ...binding, generation: 0 })).toBeUndefined();
  expect(parseEngineSessionCandidate({ binding })).toBeUndefined();
});

test('a locked native database is waited for', async () => {
  const { asUser, native, request, service, prepare, bind } = await setUp();
  bind();
  native.exec('BEGIN EXCLUSIVE');
  expect(prepare).toThrow(NativeHistoryBusyError);
  const preparing = asUser(() => service.prepareWithRetry(request));
  native.exec('COMMIT');
  expect((await preparing).resumeSessionId).toBe('ses_1');
});
