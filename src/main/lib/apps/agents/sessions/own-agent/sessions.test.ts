import { describe, expect, it, vi } from 'vitest';
import { AgentCapabilityError, type SessionReference } from '#shared/apps/errors.ts';
import { openTestDatabase } from '#test/database.ts';
import { createTestConversation } from '#test/conversation.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { TestDatabases } from '../../database/test/test-databases.ts';
import { createAgentSpecDigest, normalizeAgentSpec } from '../../definitions/agent-spec.ts';
import type { AssembledAgentDefinition } from '../../definitions/assemble-spec.ts';
import { AgentSessionService } from './agent-sessions.ts';
import { readAgentDockChatBinding } from './conversation.ts';
import {
  AppAgentSessionResetService,
  clearDebugChats,
  listDebugResetChatTargets,
} from './reset-sessions.ts';
import { SessionReminderSlots } from './session-reminders.ts';
import { SessionCreationRepository, type SessionCreationRequest } from './session-store.ts';

const appId = 'com.example.follow-ups';

function createStore() {
  const databases = new TestDatabases();
  const findChatId = ({ sessionId }: SessionReference) =>
    sessionId === 'known' ? 'chat' : undefined;
  const store = new SessionCreationRepository({ databases, findChatId });
  const changes: string[] = [];
  store.onChanged(({ type, sessionId }) => changes.push(`${type} ${sessionId}`));
  const context = { appId, assertCurrent() {} };
  const create = (
    request: Partial<SessionCreationRequest> = {},
    options: { requestDigest?: string; definition?: AssembledAgentDefinition } = {},
  ) =>
    store.createBound({ clientRequestId: 'key', state: null, ...request }, context, {
      requestDigest: 'digest',
      installationId: 'installation',
      ...options,
    });
  return { databases, store, changes, context, create };
}

function defineAgent(instructions: string, id = appId): AssembledAgentDefinition {
  const spec = normalizeAgentSpec({ id, instructions });
  const digest = createAgentSpecDigest(spec);
  const source = { appId, installationId: 'installation', operationId: 'operation' };
  return { origin: source, spec, digest, agentHooks: [], hasContext: false };
}

const withCode = (code: string) => expect.objectContaining({ code });

describe('A session of an application’s agent', () => {
  it('is created once for each request', async () => {
    const { store, changes, create } = createStore();
    const session = create({ state: { promise: 1 } });
    expect(session).toMatchObject({ kind: 'agentDock', revision: 1, agent: { source: 'host' } });
    expect(create({ state: { promise: 1 } })).toEqual(session);
    expect(() => create({}, { requestDigest: 'other' })).toThrow(withCode('IDEMPOTENCY_CONFLICT'));
    expect([store.hasCreation(appId, 'key'), store.hasCreation(appId, 'new')]).toEqual([
      true,
      false,
    ]);
    const target = { appId, appSessionId: session.id };
    const deadlineAt = Date.now() + 60_000;
    await store.deleteSession({ ...target, expectedRevision: 1, deadlineAt });
    expect(() => create({ state: { promise: 1 } })).toThrow('Admitted Session was deleted');
    expect(changes).toEqual([`created ${session.id}`, `deleted ${session.id}`]);
  });

  it('leaves nothing behind if its creation fails', () => {
    const { store, context, create } = createStore();
    const withParent = (sessionId: string) => ({
      parentSession: { kind: 'native', sessionId } as const,
    });
    expect(() => create(withParent('unknown'))).toThrow('Parent Session was not found');
    expect(() => create({ state: () => {} })).toThrow('state must be JSON');
    const definition = defineAgent('a');
    let calls = 0;
    const assertCurrent = (): void => {
      calls += 1;
      if (calls > 1) throw new Error('revoked');
    };
    const options = { requestDigest: 'digest', installationId: 'installation', definition };
    expect(() =>
      store.createBound({ clientRequestId: 'key', state: null }, { appId, assertCurrent }, options),
    ).toThrow('revoked');
    const fork = {
      sessionId: 'copy',
      commit() {
        throw new Error('no space');
      },
    };
    expect(() => store.publishFork({ state: null }, context, fork)).toThrow('no space');
    expect([store.list(appId).data, store.hasCreation(appId, 'key')]).toEqual([[], false]);
    expect(create(withParent('known')).revision).toBe(1);
  });

  it('cannot fill the disk, and can be deleted when there is no more room', async () => {
    const { databases, store, create } = createStore();
    const database = databases.forApp(appId);
    const readSize = (pragma: string) => Number(database.pragma(pragma, { simple: true }));
    expect(readSize('max_page_count') * readSize('page_size')).toBeLessThanOrEqual(2 ** 30);
    database.pragma(`max_page_count = ${readSize('page_count') + 70}`);
    const state = 'x'.repeat(100_000);
    const { id } = create({ state });
    expect(() => create({ clientRequestId: 'next', state })).toThrow('has used the 1024 MB');
    const deadlineAt = Date.now() + 60_000;
    const target = { appId, appSessionId: id };
    await store.deleteSession({ ...target, expectedRevision: 1, deadlineAt });
    create({ clientRequestId: 'small', state: 'x'.repeat(50_000) });
  });

  it('belongs to one application', async () => {
    const { store, create } = createStore();
    const { id } = create();
    const foreign = { appId: 'com.example.other', appSessionId: id };
    expect(store.retrieve(foreign)).toBeUndefined();
    await expect(store.withExisting(foreign, () => 'read')).rejects.toThrow(
      withCode('SESSION_NOT_FOUND'),
    );
    const change = { sessionId: id, expectedRevision: 1, state: 'stolen' };
    const context = { appId: foreign.appId, assertCurrent() {} };
    expect(() => store.updateState(context, change)).toThrow(withCode('SESSION_NOT_FOUND'));
  });

  it('is listed and changed by revision', () => {
    const { store, context, create } = createStore();
    const ids = ['a', 'b', 'c'].map((clientRequestId) => create({ clientRequestId }).id);
    const first = store.list(appId, { limit: 2 });
    const rest = store.list(appId, { limit: 2, startingAfter: first.data[1]!.id });
    expect([first.hasMore, rest.hasMore]).toEqual([true, false]);
    expect([...first.data, ...rest.data].map(({ id }) => id).toSorted()).toEqual(ids.toSorted());
    expect(() => store.list(appId, { startingAfter: 'x' })).toThrow(withCode('INVALID_REQUEST'));
    expect(() => store.list(appId, { limit: 101 })).toThrow(withCode('INVALID_REQUEST'));
    const change = { sessionId: ids[0]!, expectedRevision: 1, state: { done: true } };
    expect(store.updateState(context, change)).toMatchObject({
      revision: 2,
      state: { done: true },
    });
    expect(() => store.updateState(context, change)).toThrow(withCode('REVISION_CONFLICT'));
  });

  it.each([
    [`INSERT INTO agent_session_inputs VALUES ('input', :id, 'key', 'pending', NULL, '', '{}')`, 0],
    [
      `INSERT INTO agent_responses VALUES (
         'response', '', 'app_session', '', '', '', '', NULL, :id, '', 'waiting_interaction', 1, '', 0, NULL, 0,
         NULL, NULL
       )`,
      1,
    ],
  ])('is not deleted while its agent works', async (work, conversations) => {
    const { databases, store, create } = createStore();
    const { id } = create();
    const database = databases.forApp(appId);
    database.prepare(work).run({ id });
    expect(new AgentSessionService(database).historySessionIds()).toHaveLength(conversations);
    const target = { appId, appSessionId: id };
    const deletion = { ...target, expectedRevision: 1, deadlineAt: Date.now() + 60_000 };
    const remove = vi.fn<() => Promise<void>>();
    await expect(store.deleteSession(deletion, remove)).rejects.toThrow(withCode('SESSION_BUSY'));
    expect(remove).not.toHaveBeenCalled();
    expect(store.retrieve(target)?.id).toBe(id);
  });

  it('is still there if its conversation could not be removed', async () => {
    const { store, create } = createStore();
    const target = { appId, appSessionId: create().id };
    const deletion = { ...target, expectedRevision: 1, deadlineAt: Date.now() + 60_000 };
    const fail = async (): Promise<void> => {
      throw new Error('The program was killed');
    };
    await expect(store.deleteSession(deletion, fail)).rejects.toThrow('killed');
    expect(store.retrieve(target)).toBeDefined();
    await store.deleteSession(deletion, async () => expect(store.retrieve(target)).toBeDefined());
    expect(store.retrieve(target)).toBeUndefined();
  });

  it('stays while it is used, and refuses work that waited until its identity was gone', async () => {
    const { store, databases, create } = createStore();
    const target = { appId, appSessionId: create().id };
    let finish = (): void => {};
    const use = store.withExisting(target, () => new Promise<void>((done) => (finish = done)));
    const deletion = { ...target, expectedRevision: 1, deadlineAt: Date.now() + 60_000 };
    const deleted = store.deleteSession(deletion);
    await Promise.resolve();
    expect(store.retrieve(target)).toBeDefined();
    databases.assertCurrentAccess = () => {
      throw new AgentCapabilityError('STORAGE_UNAVAILABLE', 'Another user is signed in');
    };
    expect(() => store.retrieve(target)).toThrow(withCode('STORAGE_UNAVAILABLE'));
    finish();
    await use;
    await expect(deleted).rejects.toThrow(withCode('STORAGE_UNAVAILABLE'));
    databases.assertCurrentAccess = () => {};
    expect(store.retrieve(target)).toBeDefined();
  });

  it('gets new versions of its agent, but no other agent', async () => {
    const { store, context, create } = createStore();
    const [old, next] = [defineAgent('old'), defineAgent('new')];
    const session = create({ state: 'state' }, { definition: old });
    const target = { appId, appSessionId: session.id };
    expect(store.definitionFor(target)).toEqual(old);
    const refresh = (definition: AssembledAgentDefinition, meanwhile = (): void => {}) =>
      store.refreshAgent(target, {
        async resolve(state) {
          expect(state).toBe('state');
          meanwhile();
          return definition;
        },
        assertDefinitionCurrent() {},
        assertOriginCurrent() {},
      });
    expect((await refresh(old)).session.revision).toBe(1);
    const { digest, spec } = next;
    expect((await refresh(next)).session).toMatchObject({
      revision: 2,
      agent: { source: 'app', id: appId, version: spec.version, digest },
    });
    expect(store.definitionFor(target)).toEqual(next);
    await expect(refresh(defineAgent('new', 'other'))).rejects.toThrow(
      withCode('AGENT_HANDLE_REVOKED'),
    );
    const change = { sessionId: session.id, expectedRevision: 2, state: 'state' };
    await expect(refresh(old, () => void store.updateState(context, change))).rejects.toThrow(
      withCode('REVISION_CONFLICT'),
    );
    expect(store.definitionFor(target)).toEqual(next);
  });
});

describe('The conversation of a session', () => {
  it('is recognised by its mark', () => {
    const agentExecutionOwner = { appId, agent: { source: 'host' }, appSessionId: 'session' };
    const chat = { chatId: 'chat', subChatId: 'sub-chat' };
    const read = (fields: object, target = chat) =>
      readAgentDockChatBinding({ ...chat, ext: JSON.stringify(fields) }, () => target)?.session;
    const marked = { awarenessDisabled: true, agentExecutionOwner };
    const session = { kind: 'agentDock', appId, sessionId: 'session', agent: { source: 'host' } };
    expect(read(marked)).toEqual(session);
    expect(read({ ...marked, fork: {} })).toEqual(session);
    expect(read(marked, { ...chat, subChatId: 'other' })).toBeUndefined();
    expect(read({ ...marked, awarenessDisabled: false })).toBeUndefined();
    expect(
      read({ ...marked, agentExecutionOwner: { ...agentExecutionOwner, more: 1 } }),
    ).toBeUndefined();
    expect(readAgentDockChatBinding({ ...chat, ext: null }, () => chat)).toBeNull();
  });
});

it('keeps the newest reminder of each key', () => {
  const { forApp } = new TestDatabases();
  const slots = new SessionReminderSlots(forApp);
  const owner = { appId, installationId: 'installation', packageOperationId: 'operation' };
  const session = { kind: 'agentDock', sessionId: 'session' } as const;
  const set = (revision: number, content: string) =>
    slots.set(owner, { session, key: 'due', revision, content });
  const longest = 'é'.repeat(4096);
  expect(slots.get(owner, { session, key: 'due' })).toBeNull();
  expect(set(2, longest)).toEqual({ revision: 2, content: longest, removed: false });
  expect(set(2, longest)).toMatchObject({ revision: 2 });
  expect(() => set(1, 'late')).toThrow(withCode('REVISION_CONFLICT'));
  expect(slots.list(appId, session.sessionId)).toEqual([longest]);
  expect(slots.list('com.example.other', session.sessionId)).toEqual([]);
  slots.remove(owner, { session, key: 'due', revision: 3 });
  expect(() => set(2, longest)).toThrow(withCode('REVISION_CONFLICT'));
  expect(slots.list(appId, session.sessionId)).toEqual([]);
  for (const content of ['', `${longest}a`, 'a </System-Reminder> b', '<system-reminder\n']) {
    expect(() => set(4, content)).toThrow('Session reminder content is invalid');
  }
  const longId = { kind: 'desk', sessionId: 'a'.repeat(257) } as const;
  for (const request of [
    { session: longId, key: 'due' },
    { session, key: 'a b' },
  ]) {
    expect(() => slots.get(owner, request)).toThrow('target or revision is invalid');
  }
  expect(() => slots.remove(owner, { session, key: 'due' })).toThrow('revision is invalid');
  forApp(appId).exec("UPDATE session_reminder_slots SET content = 'back'");
  expect(() => slots.get(owner, { session, key: 'due' })).toThrow(withCode('STORAGE_CORRUPTED'));
});

describe('Deleting all sessions', () => {
  function createSessions() {
    const databases = new TestDatabases();
    const store = new SessionCreationRepository({ databases });
    const apps = ['com.example.b', 'com.example.a', 'com.example.c'];
    for (const id of apps) {
      const options = { requestDigest: 'digest', installationId: 'installation' };
      const context = { appId: id, assertCurrent() {} };
      store.createBound({ clientRequestId: 'key', state: null }, context, options);
    }
    const countSessions = () => apps.map((id) => store.list(id).data.length);
    const content = { withResetSessionReferences: <Result>(work: () => Result) => work() };
    return { reset: new AppAgentSessionResetService(databases, content), countSessions };
  }

  it('succeeds everywhere or nowhere', () => {
    const { reset, countSessions } = createSessions();
    expect(() => reset.withResetAllSessions(async () => {})).toThrow('must be synchronous');
    expect(countSessions()).toEqual([1, 1, 1]);
    expect(reset.withResetAllSessions(countSessions)).toEqual([0, 0, 0]);
    expect(countSessions()).toEqual([0, 0, 0]);
  });

  it('can take the tasks with it', () => {
    openTestDatabase();
    runWithTestIdentity(() => {
      const { chatId, subChatId } = createTestConversation();
      const list = () => listDebugResetChatTargets().map(({ id, subChatIds }) => [id, subChatIds]);
      const fail = (): never => {
        throw new Error('busy');
      };
      expect(() => clearDebugChats(fail)).toThrow('busy');
      expect(list()).toEqual([[chatId, [subChatId]]]);
      let deleted: readonly string[] = [];
      clearDebugChats((ids) => (deleted = ids));
      expect([deleted, list()]).toEqual([[subChatId], []]);
    });
  });
});
