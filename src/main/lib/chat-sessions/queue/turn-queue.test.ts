import { expect, test } from 'vitest';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import { eventually } from '#test/eventually.ts';
import { createTestChat } from '../test/test-chat.ts';

test('what waits can be held, changed, put in order and removed', async () => {
  const chat = await createTestChat();
  const { asUser, queue, sessions } = chat;
  const { models } = chat.account.backend;
  models.arrange([{ text: 'First.', wait: 100 }]);
  await chat.submit('first');
  const ids: string[] = [];
  for (const text of ['a', 'b', 'c']) ids.push((await chat.submit(text)).queueItemId);
  const [a = '', b = '', c = ''] = ids;

  await asUser(async () => {
    expect(await queue.sendQueuedNow('sub-chat', c)).toBe(false);
    const { queueVersion } = queue.getQueueState('sub-chat');
    expect(await queue.reorderQueue('sub-chat', [c, a, b], queueVersion)).toBe(true);
    expect(await queue.beginQueuedMessageEdit('sub-chat', c, 'page')).toBe(true);
    expect(await queue.beginQueuedMessageEdit('sub-chat', a, 'page')).toBe(false);
    expect(await queue.removeQueuedMessage('sub-chat', b)).toBe(true);
  });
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
  expect(asUser(() => queue.getQueueState('sub-chat')).items).toEqual([]);
});
