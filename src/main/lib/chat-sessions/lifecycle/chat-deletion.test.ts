import { readdirSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import {
  archiveChatsBatch,
  markChatsDeleted,
  restoreDeletedChatsBatch,
} from '#main/lib/data/chats/archive-chats.ts';
import { listConversationsOfChats } from '#main/lib/data/chats/delete-chats.ts';
import { getChatRow, listDeletedChats } from '#main/lib/data/chats/read-chats.ts';
import { RemoteFileCache } from '#main/lib/files/remote-cache/remote-file-cache.ts';
import { arrangeLongTurn } from '../test/long-turn.ts';
import { createTestChat } from '../test/test-chat.ts';
import { createTestLifecycle } from './test/test-lifecycle.ts';

async function createTasks() {
  const chat = await createTestChat();
  const lifecycle = createTestLifecycle(chat);
  const { asUser } = chat;
  const create = async () => (await asUser(() => lifecycle.creation.createChat({}))).chatId;
  const ids = [await create(), await create(), await create()] as const;
  const existing = () => ids.filter((id) => asUser(() => getChatRow(id)));
  return { ...lifecycle, asUser, ids, existing };
}

test('a task whose files are partly removed cannot be restored, and goes at the next start', async () => {
  const { asUser, ids, deletion, workspaces, existing } = await createTasks();
  const [id, ...others] = ids;
  asUser(() => markChatsDeleted([id]));
  const remove = workspaces.removePrivateWorkspaceIfUnused.bind(workspaces);
  workspaces.removePrivateWorkspaceIfUnused = () => Promise.reject(new Error('Disk failure'));
  await expect(asUser(() => deletion.emptyChatTrash())).rejects.toThrow('Disk failure');
  expect(asUser(() => [listDeletedChats(), restoreDeletedChatsBatch([id])])).toEqual([[], []]);
  workspaces.removePrivateWorkspaceIfUnused = remove;
  await asUser(() => deletion.removeIncompleteChats());
  expect(existing()).toEqual(others);
});

test('a batch counts a vanished task as deleted and stops at a task that cannot be cleaned up', async () => {
  const { asUser, ids, deletion, existing } = await createTasks();
  const [first, kept, last] = ids;
  const [conversation] = asUser(() => listConversationsOfChats([kept]));
  deletion.registerSubChatCleanup((subChatId) => {
    if (subChatId === conversation!.id) throw new Error('In use');
  });
  const batch = [first, first, 'vanished', kept, last];
  expect(await asUser(() => deletion.permanentlyDeleteChatsBatch(batch))).toMatchObject({
    deletedIds: [first, 'vanished'],
    error: 'In use',
  });
  await expect(asUser(() => deletion.moveToTrash([last, kept]))).rejects.toThrow('In use');
  expect([existing(), asUser(() => listDeletedChats())]).toEqual([[kept, last], []]);
});

test('emptying the trash spares archived tasks unless asked, and tasks restored meanwhile', async () => {
  const { asUser, ids, deletion, existing } = await createTasks();
  const [restored, archived, trashed] = ids;
  asUser(() => archiveChatsBatch([archived]));
  asUser(() => markChatsDeleted([restored, trashed]));
  deletion.registerSubChatCleanup(() => void restoreDeletedChatsBatch([restored]));
  expect(await asUser(() => deletion.emptyChatTrash())).toEqual({ count: 1 });
  const selected = asUser(() =>
    deletion.permanentlyDeleteChatsBatch([restored], 'archived-or-trashed'),
  );
  expect(await selected).toEqual({ deletedIds: [] });
  expect(existing()).toEqual([restored, archived]);
  await asUser(() => deletion.emptyChatTrash({ includeArchived: true }));
  expect(existing()).toEqual([restored]);
});

test('the user’s waiting messages come back with their task from the trash, and those of others do not', async () => {
  const chat = await createTestChat();
  const { deletion } = createTestLifecycle(chat);
  const turn = arrangeLongTurn(chat, ['Done.']);
  await chat.submit('Sum up the first quarter');
  await turn.begun();
  await chat.submit('And the second quarter');
  const fromChannel = chat.asUser(() =>
    chat.submitter.submit({ chatId: 'chat', subChatId: 'sub-chat', source: 'im', prompt: 'Hello' }),
  );
  const { outcome } = await fromChannel;
  await chat.asUser(() => deletion.moveToTrash(['chat']));
  expect(await outcome).toEqual({ type: 'input.discarded' });
  chat.asUser(() => restoreDeletedChatsBatch(['chat']));
  expect(chat.asUser(() => chat.queue.getQueueState('sub-chat'))).toMatchObject({
    pauseReason: 'user_stop',
    items: [{ prompt: 'And the second quarter' }],
  });
});

test('the copy of a cloud file that was attached to a task is deleted with the task', async () => {
  const chat = await createTestChat();
  const { beginAndWait, deletion } = createTestLifecycle(chat);
  const root = path.join(chat.directory, 'workspaces');
  const cache = new RemoteFileCache({
    directory: () => path.join(root, '.remote-files'),
    fetch: async () => new Response('Salaries'),
  });
  const fileName = 'salaries.csv';
  const url = 'https://cloud.example/salaries.csv';
  const { filePath } = await cache.cacheRemoteFile({ url, fileName });
  const file = { type: 'data-file' as const, data: { filename: fileName, filePath } };
  const { chatId } = await beginAndWait('Sum them up', {
    userMessageParts: [file, { type: 'text', text: 'Sum them up' }],
  });
  const find = () =>
    readdirSync(root, { recursive: true, encoding: 'utf8' }).filter((name) =>
      name.endsWith(fileName),
    );
  expect(find()).toEqual([path.join(chatId, 'uploads', fileName)]);
  expect(await chat.asUser(() => deletion.permanentlyDeleteChat(chatId))).toBe(true);
  expect(find()).toEqual([]);
});
