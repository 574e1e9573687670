import { randomUUID } from 'node:crypto';
import { expect, onTestFinished, test } from 'vitest';
import { captureLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { KeptTexts } from '#main/lib/data/drafts/kept-texts.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { findReleasedQueues, nameOfQueuedEdit } from '#shared/chats/kept-texts.ts';
import { CodedError } from '#shared/errors.ts';
import { silentLogger } from '#shared/logger.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import { eventually } from '#test/eventually.ts';
import { arrangeLongTurn } from '../test/long-turn.ts';
import { createTestChat } from '../test/test-chat.ts';

test('queued messages can be held, edited, reordered and removed', async () => {
  const chat = await createTestChat();
  const { asUser, queue, sessions } = chat;
  const { models } = chat.account.backend;
  const first = arrangeLongTurn(chat, ['First.']);
  await chat.submit('first');
  const ids: string[] = [];
  for (const text of ['a', 'b', 'c']) ids.push((await chat.submit(text)).queueItemId);
  const [a = '', b = '', c = ''] = ids;

  const discarded: string[] = [];
  queue.onInputsDiscarded(({ items }) => discarded.push(...items.map(({ id }) => id)));
  await asUser(async () => {
    expect(await queue.sendQueuedNow('sub-chat', c)).toBe(false);
    const { queueVersion } = queue.getQueueState('sub-chat');
    expect(await queue.reorderQueue('sub-chat', [c, a, b], queueVersion)).toBe(true);
    expect(await queue.beginQueuedMessageEdit('sub-chat', c, 'page')).toBe(true);
    expect(await queue.beginQueuedMessageEdit('sub-chat', a, 'page')).toBe(false);
    expect(await queue.removeQueuedMessage('sub-chat', b)).toBe(true);
  });
  // Chat platforms tell the senders.
  expect(discarded).toEqual([b]);
  first.end();
  await chat.idle();
  expect(asUser(() => queue.getQueueState('sub-chat')).items).toMatchObject([
    { id: c, editing: true },
    { id: a, editing: false },
  ]);

  models.arrange([{ text: 'Changed.' }, { text: 'Last.' }]);
  const changed = { subChatId: 'sub-chat', id: c, prompt: 'c, changed' };
  expect(await asUser(() => queue.updateQueuedMessage(changed))).toMatchObject({ id: c });
  await eventually(() => chat.messages()).toHaveLength(6);
  await chat.idle();
  const questions = chat.messages().filter(({ role }) => role === 'user');
  expect(questions.map(({ parts }) => getUserMessageText(parts))).toEqual([
    'first',
    'c, changed',
    'a',
  ]);
  expect(sessions.isTaskRunning('sub-chat')).toBe(false);
  const shown = chat.events.findLast(({ channel }) => channel === 'chat:queue-changed');
  expect(shown?.payload).toMatchObject({ items: [] });
});

test('a message waits for its interrupted edit, and goes on once that is dropped', async () => {
  const chat = await createTestChat();
  const { asUser, queue } = chat;
  const first = arrangeLongTurn(chat, ['First.']);
  await chat.submit('first');
  const { queueItemId } = await chat.submit('second');
  const secrets = { encrypt: (text: string) => Buffer.from(text), decrypt: String };
  const texts = new KeptTexts({ secrets, log: silentLogger });
  const edit = { name: nameOfQueuedEdit(queueItemId), subChatId: 'sub-chat' };
  asUser(() => texts.save([{ ...edit, value: '"Do not"' }]));
  first.end();
  await chat.idle();
  expect(asUser(() => queue.getQueueState('sub-chat')).items).toHaveLength(1);
  chat.account.backend.models.arrange([{ text: 'Second.' }]);
  const dropped = [{ ...edit, value: null }];
  asUser(() => texts.save(dropped));
  expect(findReleasedQueues(dropped)).toEqual(['sub-chat']);
  await asUser(() => queue.continueAfterEdit('sub-chat'));
  await eventually(() => chat.messages()).toHaveLength(4);
  await chat.idle();
});

test('edits need approval, and applications can update their own inputs', async () => {
  const chat = await createTestChat({
    approvePrompt: async ({ prompt }) => {
      if (prompt.includes('secret')) throw new CodedError('CLIENT_APPROVAL_REFUSED');
      return prompt.replace('Nora', 'N.');
    },
  });
  const { asUser, queue } = chat;
  chat.account.backend.models.arrange([{ text: ['I', ' am'], end: 'hang' }]);
  await chat.submit('first');
  const { queueItemId: id } = await chat.submit('second');
  const at = { subChatId: 'sub-chat', id };
  const waiting = () => queue.getQueueState('sub-chat').items.map(({ prompt }) => prompt);
  await asUser(async () => {
    const refused = queue.updateQueuedMessage({ ...at, prompt: 'The secret' });
    await expect(refused).rejects.toThrow('CLIENT_APPROVAL_REFUSED');
    expect(waiting()).toEqual(['second']);
    const userMessageParts = [{ type: 'text' as const, text: 'Ask Nora', literal: true }];
    await queue.updateQueuedMessage({ ...at, prompt: 'Ask Nora', userMessageParts });
    expect(waiting()).toEqual(['Ask N.']);

    const own = { ...at, prompt: 'Ask Max' };
    await queue.beginQueuedMessageEdit('sub-chat', id, 'page');
    expect(await queue.updatePersistentInput(own, () => {})).toBe(false);
    await queue.cancelQueuedMessageEdit('sub-chat', id);
    const late = queue.updatePersistentInput(own, () => {
      throw new Error('Closed');
    });
    await expect(late).rejects.toThrow('Closed');
    expect(await queue.updatePersistentInput(own, () => {})).toBe(true);
    expect(waiting()).toEqual(['Ask Max']);
  });
  await asUser(() => chat.sessions.stopByUser('sub-chat'));
});

test('no turn starts during a migration, and the queue continues afterwards', async () => {
  const chat = await createTestChat();
  const { asUser, queue, sessions } = chat;
  chat.account.backend.models.arrange([{ text: ['I', ' am'], end: 'hang' }, { text: 'Later.' }]);
  await chat.submit('first');
  const { queueItemId } = await chat.submit('second');
  const isHeard = () => chat.events.some(({ channel }) => channel === 'chat:stream-chunk');
  await eventually(isHeard).toBe(true);
  const open = businessAdmission.close('tasks');
  onTestFinished(open);
  const isRunningWhenIdle = businessAdmission
    .whenIdle()
    .then(() => sessions.isTaskRunning('sub-chat'));
  await asUser(() => sessions.stopByUser('sub-chat'));
  expect(await isRunningWhenIdle).toBe(false);
  const blocked = 'SELECTIVE_MIGRATION_IN_PROGRESS';
  await expect(asUser(() => queue.resumeQueue('sub-chat'))).rejects.toThrow(blocked);
  const sending = asUser(() => queue.sendQueuedNow('sub-chat', queueItemId));
  await expect(sending).rejects.toThrow(blocked);
  const message = { chatId: 'chat', subChatId: 'sub-chat', mode: 'agent' as const };
  const exclusive = { ...message, userMessageId: randomUUID(), prompt: 'now', cwd: '' };
  await expect(asUser(() => sessions.submitExclusive(exclusive))).rejects.toThrow(blocked);
  const { id: userMessageId = '' } = chat.messages().find(({ role }) => role === 'user') ?? {};
  const replay = asUser(() => chat.replays.replayTurn({ ...message, userMessageId }));
  await expect(replay).rejects.toThrow(blocked);
  expect(await chat.submit('third')).toMatchObject({ queued: true });
  expect(sessions.isTaskRunning('sub-chat')).toBe(false);
  const openBusiness = businessAdmission.close('business');
  onTestFinished(openBusiness);
  await expect(chat.submit('fourth')).rejects.toThrow(blocked);
  openBusiness();

  open();
  await eventually(() => chat.messages().at(-1)?.parts).toMatchObject([{ text: 'Later.' }]);
});

test('a message that waits for a migration starts afterwards, even if a page reads the queue', async () => {
  const chat = await createTestChat();
  const open = businessAdmission.close('tasks');
  onTestFinished(open);
  await chat.submit('hello');
  expect(chat.asUser(() => chat.queue.getQueueState('sub-chat')).paused).toBe(false);
  open();
  await eventually(() => chat.messages()).toHaveLength(2);
});

test('an edit hold ends when its user signs out', async () => {
  const { account, asUser, queue, sessions, submit } = await createTestChat();
  account.backend.models.arrange([{ text: ['I', ' am'], end: 'hang' }]);
  await submit('first');
  const { queueItemId: id } = await submit('second');
  const beginEdit = (page: string) =>
    runWithChatIdentityScope(captureLocalIdentityScope(), () =>
      queue.beginQueuedMessageEdit('sub-chat', id, page),
    );
  expect([await beginEdit('page'), await beginEdit('another')]).toEqual([true, false]);
  await asUser(() => sessions.stopByUser('sub-chat'));
  await account.manager.logout();
  await account.signInAs('local');
  expect(await beginEdit('another')).toBe(true);
});

test('nothing begins in a conversation that is being deleted', async () => {
  const chat = await createTestChat();
  const { asUser, queue, sessions } = chat;
  chat.account.backend.models.arrange([{ text: ['I', ' am'], end: 'hang' }, { text: 'Back.' }]);
  await chat.submit('first');
  await chat.submit('second');
  const { rollback } = await asUser(() => sessions.stopTaskForDelete('sub-chat'));
  expect(await chat.submit('third')).toMatchObject({ queued: true });
  expect(sessions.isTaskRunning('sub-chat')).toBe(false);
  asUser(rollback);
  expect(sessions.isTaskRunning('sub-chat')).toBe(true);

  const { finalize } = await asUser(() => sessions.stopTaskForDelete('sub-chat'));
  asUser(() => finalize());
  expect(asUser(() => queue.getQueueState('sub-chat')).items).toMatchObject([
    { prompt: 'third', blockedByPause: true },
  ]);
});

test('a closed start gate holds an input and those behind it', async () => {
  const chat = await createTestChat();
  const open = chat.extensions.startGates.register(({ prompt }) => prompt !== 'held');
  expect(await chat.submit('held')).toMatchObject({ queued: true });
  expect(await chat.submit('behind')).toMatchObject({ queued: true });
  expect(chat.messages()).toEqual([]);

  open();
  chat.asUser(() => chat.sessions.operationControlChanged('chat'));
  await chat.idle();
  expect(chat.messages()).toHaveLength(4);
});

test('after a restart, messages of chat platforms wait until their answers can be delivered', async () => {
  const chat = await createTestChat();
  const open = chat.extensions.startGates.register(() => false);
  const userMessageParts = [{ type: 'text' as const, text: 'hello', literal: true }];
  const conversation = { chatId: 'chat', subChatId: 'sub-chat', userMessageId: randomUUID() };
  const message = { ...conversation, source: 'im' as const, prompt: 'hello', userMessageParts };
  await chat.asUser(() => chat.submitter.submit(message));
  open();
  chat.asUser(() => chat.queue.resumeUnattendedInputs());
  await chat.idle();
  expect(chat.messages()).toEqual([]);
  chat.asUser(() => chat.queue.resumeUnattendedInputs({ fromChannels: true }));
  await eventually(() => chat.messages()).toHaveLength(2);
  await chat.idle();
});

test('a message that is sent again after a crash is known, although the window has lost the context of an app', async () => {
  const chat = await createTestChat();
  const same = { userMessageId: randomUUID() };
  const mcpAppModelContext = { serverName: 'map', structuredContent: { place: 'Rome' } };
  await chat.submit('hello', { ...same, mcpAppModelContext });
  await chat.idle();
  const restarted = await chat.crash();
  expect(await restarted.submit('hello', same)).toMatchObject({ queued: false });
  expect(restarted.messages()).toHaveLength(2);
});

test('a message that is sent repeatedly is accepted once, and its id fits no other', async () => {
  const chat = await createTestChat();
  const accepted: string[] = [];
  chat.extensions.inputAcceptors.register((params) => {
    accepted.push(params.prompt);
    return params;
  });
  const same = { userMessageId: randomUUID() };
  const [first, second] = [chat.submit('hello', same), chat.submit('hello', same)];
  await expect(chat.submit('changed', same)).rejects.toMatchObject({
    code: 'IDEMPOTENCY_CONFLICT',
  });
  expect(await second).toEqual(await first);
  await chat.idle();
  expect(await chat.submit('hello', same)).toEqual(await first);
  await expect(chat.submit('changed', same)).rejects.toMatchObject({
    code: 'IDEMPOTENCY_CONFLICT',
  });
  expect(accepted).toEqual(['hello']);
});
