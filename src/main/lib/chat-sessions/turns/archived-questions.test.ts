import { expect, onTestFinished, test } from 'vitest';
import { archiveChatsBatch } from '#main/lib/data/chats/archive-chats.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { eventually } from '#test/eventually.ts';
import { createTestChat } from '../test/test-chat.ts';

test('no question waits in the archive, where nobody would see it', async () => {
  const chat = await createTestChat();
  const { asUser, interactions, sessions } = chat;
  onTestFinished(chat.start(chat.account.manager));
  chat.account.backend.models.arrange([{ text: 'Well', end: 'hang' }]);
  await chat.submit('hello');
  await eventually(() => asUser(() => sessions.getSnapshot('sub-chat'))?.currentTextAcc).toBe(
    'Well',
  );
  const archive = () => asUser(() => archiveChatsBatch(['chat']));
  const isArchived = () => asUser(() => getChatRow('chat'))?.archivedAt !== null;

  archive();
  expect(sessions.isTaskRunning('sub-chat')).toBe(true);
  const question = { subChatId: 'sub-chat', toolName: 'ask', toolInput: {}, questions: [] };
  asUser(() => interactions.register({ ...question, kind: 'question' }, () => {}));
  await eventually(isArchived).toBe(false);

  archive();
  await eventually(() => sessions.isTaskRunning('sub-chat')).toBe(false);
  expect(isArchived()).toBe(true);
});

test('a task whose archived conversation the user goes on with returns to the task list', async () => {
  const chat = await createTestChat();
  chat.asUser(() => archiveChatsBatch(['chat']));
  await chat.submit('One more thing');
  expect(chat.asUser(() => getChatRow('chat'))?.archivedAt).toBeNull();
  await chat.idle();
});
