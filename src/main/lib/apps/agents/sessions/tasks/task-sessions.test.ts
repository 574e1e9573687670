import { expect, test } from 'vitest';
import { markChatsDeleted, restoreDeletedChatsBatch } from '#main/lib/data/chats/archive-chats.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { getAllMessagesBySubChat } from '#main/lib/data/messages/message-lookups.ts';
import { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import { eventually } from '#test/eventually.ts';
import { appId, openTask, readResponse, send } from './test/open-task.ts';

const withCode = (code: string) => expect.objectContaining({ code });

test('a session is created once, and belongs to its application', async () => {
  const { chat, sessions, creation, caller, create, session, target, databases } = await openTask();
  const use = <Result>(work: () => Result) => chat.asUser(work);
  expect(session).toMatchObject({ kind: 'desk', revision: 1, state: { customer: 7 } });
  expect(await create()).toEqual(session);
  await expect(create({ state: null })).rejects.toThrow(withCode('IDEMPOTENCY_CONFLICT'));
  expect(use(() => sessions.findBySubChat(target.subChatId))?.session).toEqual(session);
  expect(use(() => sessions.findBySubChat('sub-chat'))).toBeNull();
  databases
    .forApp(appId)
    .exec("INSERT INTO agent_session_creation_requests VALUES ('own', '', '', '', '{}')");
  await expect(create({ clientRequestId: 'own' })).rejects.toThrow('belongs to');
  const stranger = { ...caller, appId: 'com.example.other' };
  expect(use(() => sessions.retrieve(stranger, session.id))).toBeNull();

  const revoked = {
    ...caller,
    assertCurrent() {
      if (use(() => sessions.list(caller)).data.length > 0) throw new Error('revoked');
    },
  };
  await expect(create({ clientRequestId: 'revoked' }, revoked)).rejects.toThrow('revoked');
  expect(creation.hasCreation(appId, 'revoked')).toBe(false);

  // A crash came after the task was created.
  databases.forApp(appId).exec(
    `UPDATE agent_session_native_bindings SET creation_status = 'prepared';
     UPDATE agent_session_creation_requests SET result_json = '{}'`,
  );
  expect(use(() => creation.releaseUncommitted(caller, session.id, target))).toBe(false);
  expect(await create()).toEqual(session);

  const change = { sessionId: session.id, expectedRevision: 1, state: 'new' };
  expect(use(() => sessions.updateState(caller, change))).toMatchObject({
    revision: 2,
    state: 'new',
  });
  expect(() => use(() => sessions.updateState(caller, change))).toThrow(
    withCode('REVISION_CONFLICT'),
  );
  expect(() => use(() => sessions.updateState(caller, { ...change, expectedRevision: 0 }))).toThrow(
    'must be positive',
  );

  const other = await create({ clientRequestId: 'second' });
  const first = use(() => sessions.list(caller, { limit: 1 }));
  const rest = use(() => sessions.list(caller, { startingAfter: first.data[0]!.id }));
  expect([first.hasMore, rest.hasMore, rest.data.length]).toEqual([true, false, 1]);
  expect(() => use(() => sessions.list(caller, { startingAfter: 'x' }))).toThrow('cursor');
  await use(() => sessions.delete(caller, { sessionId: session.id, expectedRevision: 2 }));
  expect(use(() => sessions.list(caller)).data.map(({ id }) => id)).toEqual([other.id]);
  expect(sessions.persistentIdentity(session.id)?.subChatId).toBe(target.subChatId);
  expect(sessions.persistentSessionForParent(target.chatId)?.sessionId).toBe(session.id);
  const { chatId } = use(() => sessions.persistentIdentity(other.id))!;
  use(() => markChatsDeleted([chatId]));
  expect(use(() => sessions.retrieve(caller, other.id))).toBeNull();
});

test('an application cannot bury the tasks of the user under its own', async () => {
  const { create, databases } = await openTask();
  databases.forApp(appId).exec(
    `WITH RECURSIVE numbers (n) AS (SELECT 2 UNION ALL SELECT n + 1 FROM numbers WHERE n < 100)
     INSERT INTO agent_sessions (id, kind, status, state_json, revision, created_at, updated_at)
     SELECT 'copy ' || n, kind, status, state_json, revision, created_at, updated_at
     FROM agent_sessions, numbers`,
  );
  const request = { clientRequestId: 'one more' };
  await expect(create(request)).rejects.toThrow(withCode('INVALID_REQUEST'));
  databases.forApp(appId).exec("UPDATE agent_sessions SET created_at = '2020-01-01'");
  expect(await create(request)).toMatchObject({ kind: 'desk' });
});

test('nothing that was said in a task is left once the task was deleted for good', async () => {
  const task = await openTask();
  const { chat, databases, deletion, sessions, caller, session, target } = task;
  chat.account.backend.models.arrange([{ text: 'Secret.' }]);
  await readResponse(task, (await send(task, 'A secret')).response!.id);
  const read = (): string => databases.forApp(appId).serialize().toString('latin1');
  expect(read()).toContain('A secret');
  const changes: string[] = [];
  sessions.onChanged(({ sessionId, type }) => changes.push(`${type} ${sessionId}`));
  await chat.asUser(() => deletion.permanentlyDeleteChatWithCleanup(target.chatId));
  databases.forApp(appId).exec('VACUUM');
  expect(read()).not.toContain('A secret');
  expect(changes).toEqual([`deleted ${session.id}`]);
  expect(chat.asUser(() => sessions.list(caller)).data).toEqual([]);
  expect(sessions.persistentIdentity(session.id)?.chatId).toBe(target.chatId);
});

test('the user can go on in a task, whatever has become of its session', async () => {
  const { chat, sessions, caller, session, target, databases } = await openTask();
  const { chatId, subChatId } = target;
  const ask = async (text: string) => {
    chat.account.backend.models.arrange([{ text }]);
    await chat.submit('Go on', target);
    const read = () => JSON.stringify(chat.asUser(() => getAllMessagesBySubChat(subChatId)));
    await eventually(read).toContain(text);
    await eventually(() => chat.sessions.isTaskRunning(subChatId)).toBe(false);
  };
  // A crash came after the task was created, and the application does not ask again.
  databases.forApp(appId).exec(
    `UPDATE agent_session_native_bindings SET creation_status = 'prepared';
     UPDATE agent_session_creation_requests SET result_json = '{}'`,
  );
  await ask('First.');
  expect(chat.asUser(() => sessions.list(caller)).data).toHaveLength(1);

  const findAgent = () =>
    chat.asUser(() => chat.runtimes.getMainSessionRuntimeScope(subChatId)?.hostSessionId);
  expect(findAgent()).toBe(subChatId);
  const remove = () =>
    chat.asUser(() => sessions.delete(caller, { sessionId: session.id, expectedRevision: 1 }));
  // A message of the user's that could not start would be lost.
  const params = { ...target, userMessageId: 'unsent', prompt: 'Mine', mode: 'agent' } as const;
  const unsent = { params, requestDigest: '', source: 'desktop' } as const;
  chat.asUser(() => new TurnInputRepository().submit(unsent));
  getDatabase().$client.exec(
    "UPDATE agent_turn_inputs SET state = 'start_failed' WHERE id = 'unsent'",
  );
  await expect(remove()).rejects.toThrow(withCode('SESSION_BUSY'));
  await chat.asUser(() => chat.queue.removeQueuedMessage(subChatId, 'unsent'));
  await remove();
  expect(findAgent()).toBeUndefined();
  chat.asUser(() => restoreDeletedChatsBatch([chatId]));
  await ask('Second.');
});
