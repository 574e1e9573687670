import { randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { captureLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getChatRecord } from '#main/lib/data/chats/page-records.ts';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { mainWindow } from '#main/lib/data/drafts/test/draft-window.ts';
import {
  getStoppedFirstTurn,
  getStoppedFirstTurnStatus,
  isStoppedFirstTurnRestorationBlocked,
} from '#main/lib/data/turn-inputs/stopped-first-turns.ts';
import { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { eventually } from '#test/eventually.ts';
import { createTestChat } from '../test/test-chat.ts';
import { syncAddedDirectoriesToActiveMainSessions } from './added-directories.ts';
import { createTestLifecycle } from './test/test-lifecycle.ts';

const countChats = () => getDatabase().select().from(chats).all().length;

test('the first message makes one task, however often it arrives', async () => {
  const chat = await createTestChat();
  const { asUser, account } = chat;
  const { begin, drafts, firstTurns, textsOf } = createTestLifecycle(chat);
  account.backend.models.arrange([{ text: 'Hello.' }]);
  const draft = asUser(() => drafts.getOrCreateSessionDraft(mainWindow));
  expect(asUser(() => drafts.getOrCreateSessionDraft(mainWindow))).toEqual(draft);
  const { chatId, subChatId } = draft;
  const ids = { chatId, subChatId, userMessageId: randomUUID() };
  const state = () => asUser(() => firstTurns.getSessionDraftFirstTurn(ids, mainWindow));
  expect(state()).toMatchObject({ state: 'not_started', retryable: true });

  const first = begin('hello', ids);
  // The user goes on while it is on its way.
  const readDraft = () => asUser(() => drafts.getOrCreateSessionDraft(mainWindow)).chatId;
  await eventually(readDraft).not.toBe(chatId);
  const receipts = await Promise.all([first, begin('hello', ids)]);
  expect(receipts.map(({ chatId: made, queued }) => [made, queued])).toEqual([
    [chatId, false],
    [chatId, false],
  ]);
  await chat.sessions.getRunningTurn(subChatId)?.completion;
  expect(await begin('hello', ids)).toMatchObject({ chatId });
  expect(state()).toMatchObject({ state: 'accepted', retryable: false });
  expect(textsOf(subChatId)).toEqual(['hello', 'Hello.']);
  // The count includes the fixture's own chat.
  expect(countChats()).toBe(2);

  await expect(begin('something else', ids)).rejects.toThrow('SUBMISSION_CONFLICT');
  await expect(begin('hello', { ...ids, userMessageId: randomUUID() })).rejects.toThrow(
    'SUBMISSION_CONFLICT',
  );
  await account.signInAs('robin');
  await expect(
    runWithChatIdentityScope(captureLocalIdentityScope(), () =>
      firstTurns.submitSessionDraftFirstTurn(
        { ...ids, prompt: 'hello', cwd: '', mode: 'agent' },
        mainWindow,
      ),
    ),
  ).rejects.toThrow('IDENTITY_OWNER_MISMATCH');
});

test('a further conversation begins empty beside the first', async () => {
  const chat = await createTestChat();
  const { creation, textsOf } = createTestLifecycle(chat);
  chat.account.backend.models.arrange([{ text: 'Once more.' }]);
  const { id } = await chat.asUser(() =>
    creation.createSubChat({ chatId: 'chat', name: 'Again', mode: 'agent' }),
  );
  const made = { chatId: 'chat', subChatId: id };
  await chat.submit('hello', made);
  await chat.sessions.getRunningTurn(made.subChatId)?.completion;
  expect(textsOf(made.subChatId)).toEqual(['hello', 'Once more.']);
  expect(chat.messages()).toEqual([]);
});

test('an agent that is open hears of further directories', async () => {
  const chat = await createTestChat();
  chat.account.backend.models.arrange([{ text: 'One.' }, { text: 'Two.' }]);
  const { beginAndWait } = createTestLifecycle(chat);
  const task = await beginAndWait('hello');
  const folder = path.join(chat.directory, 'photos');
  mkdirSync(folder);
  await chat.asUser(() =>
    syncAddedDirectoriesToActiveMainSessions(task.chatId, [folder], chat.engines),
  );
  await chat.submit('and now?', task);
  await chat.sessions.getRunningTurn(task.subChatId)?.completion;
  const asked = chat.account.backend.faultInjector.received.filter(({ path: place }) =>
    place.endsWith('/messages'),
  );
  const isTold = asked.map(({ body }) => JSON.stringify(body).includes(folder));
  expect([isTold[0], isTold.at(-1)]).toEqual([false, true]);
});

test('an attempt that fails makes nothing, and the next one needs an id of its own', async () => {
  const chat = await createTestChat();
  const { begin, beginAndWait } = createTestLifecycle(chat);
  const userMessageId = randomUUID();
  const folder = path.join(chat.directory, 'missing');
  await expect(begin('hello', { userMessageId, cwd: folder })).rejects.toThrow(
    'WORKSPACE_UNAVAILABLE',
  );
  expect(countChats()).toBe(1);
  await expect(begin('hello', { userMessageId })).rejects.toThrow('SUBMISSION_CONFLICT');

  const cwd = path.join(chat.directory, 'work');
  const { chatId } = await beginAndWait('hello', { cwd: `${cwd}/` });
  expect(chat.asUser(() => getChatRecord(chatId))).toMatchObject({
    worktreePath: cwd,
    hasPrivateWorkspace: false,
  });
});

test('a message makes no task in an application that has changed since it was sent', async () => {
  const chat = await createTestChat();
  const tracked: unknown[] = [];
  const { begin } = createTestLifecycle(chat, {
    track: (event) => void tracked.push(event),
    routes: {
      resolveNewSubChatModelExecutionFields(wanted) {
        const changed = AppProfile.runtimeGeneration + 1;
        vi.spyOn(AppProfile, 'runtimeGeneration', 'get').mockReturnValue(changed);
        return chat.routes.resolveNewSubChatModelExecutionFields(wanted);
      },
    },
  });
  onTestFinished(() => void vi.restoreAllMocks());
  await expect(begin('hello')).rejects.toThrow('DRAFT_IDENTITY_MISMATCH');
  expect(countChats()).toBe(1);
  const error_code = 'DRAFT_IDENTITY_MISMATCH';
  expect(tracked).toEqual([{ event_type: 'chat_task_submit_failed', error_code }]);
});

test('a task whose creation was cut off is made by the same message after the next start', async () => {
  const before = await createTestChat();
  mkdirSync(path.join(before.directory, 'config'));
  const neverAnswers = {
    resolveNewSubChatModelExecutionFields: () => new Promise<never>(() => {}),
  };
  const { begin } = createTestLifecycle(before, { routes: neverAnswers });
  const userMessageId = randomUUID();
  void begin('hello', { userMessageId });

  const after = createTestLifecycle(await before.crash());
  expect(countChats()).toBe(1);
  const { subChatId } = await after.beginAndWait('hello', { userMessageId });
  expect(after.textsOf(subChatId)).toHaveLength(2);
  expect(countChats()).toBe(2);
});

test('a task that was killed while it started waits for the user', async () => {
  const before = await createTestChat();
  mkdirSync(path.join(before.directory, 'config'));
  // Simulate a crash just after the task was stored and its message was claimed.
  const { begin } = createTestLifecycle(before, {
    sessions: {
      submitPersistentInput: async ({ subChatId, userMessageId }) => {
        new TurnInputRepository().claimNext(subChatId);
        return { queued: false, queueItemId: userMessageId };
      },
    },
  });
  const { chatId, subChatId, queueItemId } = await begin('hello');

  const chat = await before.crash();
  const { firstTurns, textsOf } = createTestLifecycle(chat);
  const target = { subChatId, userMessageId: queueItemId };
  expect(chat.asUser(() => firstTurns.getSessionDraftFirstTurn(target, mainWindow))).toMatchObject({
    state: 'outcome_unknown',
    errorCode: 'startup_interrupted',
  });
  expect(chat.asUser(() => chat.queue.getQueueState(subChatId))).toMatchObject({
    paused: true,
    items: [{ prompt: 'hello', state: 'start_failed' }],
  });
  const again = { ...target, chatId, prompt: 'hello', cwd: '', mode: 'agent' as const };
  await expect(
    chat.asUser(() => firstTurns.submitSessionDraftFirstTurn(again, mainWindow)),
  ).rejects.toThrow('DRAFT_INACTIVE');

  await chat.asUser(() => chat.queue.resumeQueue(subChatId));
  await chat.sessions.getRunningTurn(subChatId)?.completion;
  expect(textsOf(subChatId)).toHaveLength(2);
});

test('a first message that is stopped before it is shown can be sent again, once', async () => {
  const chat = await createTestChat();
  const { asUser, sessions } = chat;
  const { beginAndWait, textsOf } = createTestLifecycle(chat);
  const stopListening = chat.turnEvents.subscribe((subChatId, { type }) => {
    if (type === 'turn.started') void sessions.stopByUser(subChatId);
  });
  const { chatId, subChatId } = await beginAndWait('hello');
  stopListening();
  const task = { chatId, subChatId };
  expect(textsOf(subChatId)).toEqual([]);
  expect(asUser(() => chat.queue.getQueueState(subChatId))).toMatchObject({
    paused: false,
    items: [],
  });
  const {
    id: inputId,
    version: expectedVersion,
    prompt,
  } = asUser(() => getStoppedFirstTurn(task))!;
  expect(prompt).toBe('hello');
  expect(asUser(() => isStoppedFirstTurnRestorationBlocked(subChatId, inputId))).toBe(false);

  chat.account.backend.models.arrange([{ text: 'Hello.' }]);
  const restoredFirstTurn = { inputId, expectedVersion };
  await chat.submit('hello again', { ...task, restoredFirstTurn });
  await sessions.getRunningTurn(subChatId)?.completion;
  expect(asUser(() => getStoppedFirstTurnStatus({ ...task, ...restoredFirstTurn }))).toBe(
    'submitted',
  );
  await expect(chat.submit('twice', { ...task, restoredFirstTurn })).rejects.toThrow(
    'SUBMISSION_CONFLICT',
  );
  expect(textsOf(subChatId)).toEqual(['hello again', 'Hello.']);
});

test("the state of a first message is told only for that draft's own message", async () => {
  const chat = await createTestChat();
  const { beginAndWait, drafts, firstTurns } = createTestLifecycle(chat);
  const task = await beginAndWait('hello');
  const draft = chat.asUser(() => drafts.getOrCreateSessionDraft(mainWindow));
  const read = (subChatId: string, userMessageId: string) => () =>
    chat.asUser(() =>
      firstTurns.getSessionDraftFirstTurn({ subChatId, userMessageId }, mainWindow),
    );
  expect(read(draft.subChatId, task.queueItemId)).toThrow('SUBMISSION_CONFLICT');
  expect(read(task.subChatId, randomUUID())).toThrow('SUBMISSION_CONFLICT');
  expect(read('sub-chat', randomUUID())).toThrow('DRAFT_INACTIVE');
});
