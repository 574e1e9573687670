import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { eq } from 'drizzle-orm';
import { expect, test } from 'vitest';
import { restoreDeletedChatsBatch } from '#main/lib/data/chats/archive-chats.ts';
import { getChatWithDetails, listDeletedChats } from '#main/lib/data/chats/read-chats.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { mainWindow } from '#main/lib/data/drafts/test/draft-window.ts';
import { getAllMessagesBySubChat } from '#main/lib/data/messages/message-lookups.ts';
import type { ChatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import type { ModelAnswerInput } from '#services/local-backend/models/model-answer.ts';
import { eventually } from '#test/eventually.ts';
import { createTestChat } from '../test/test-chat.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { type ForkCheckpoint, forkCheckpointSchema } from '#shared/chats/fork-checkpoint.ts';
import { isConversationForkCheckpointAvailable } from './fork-checkpoint.ts';
import { startIncompleteChatsRemoval } from './incomplete-chats-removal.ts';
import { createTestLifecycle } from './test/test-lifecycle.ts';

const countChats = () => getDatabase().select().from(chats).all().length;

async function createTasks(answers: ModelAnswerInput[]) {
  const chat = await createTestChat();
  chat.account.backend.models.arrange(answers);
  const lifecycle = createTestLifecycle(chat);
  const read = (chatId: string) => chat.asUser(() => getChatWithDetails(chatId));
  return { ...chat, ...lifecycle, read };
}

test('a fork continues from its answer, with the transcript up to there and its own uploads', async () => {
  const tasks = await createTasks([{ text: 'One.' }, { text: 'Two.' }, { text: 'Three.' }]);
  const { asUser, workspaces, textsOf, read, submit, sessions } = tasks;
  const draft = asUser(() => tasks.drafts.getOrCreateSessionDraft(mainWindow));
  const bytes = Buffer.from('picture');
  const filePath = await workspaces.saveUpload(draft.chatId, { name: 'a.png', bytes });
  const { chatId, subChatId } = await tasks.beginAndWait('first', {
    userMessageParts: [
      { type: 'text', text: 'first' },
      { type: 'data-file', data: { filePath } },
    ],
  });
  await submit('a later question', { chatId, subChatId });
  await sessions.getRunningTurn(subChatId)?.completion;

  const [question, answer] = asUser(() => getAllMessagesBySubChat(subChatId));
  const forkAt = (messageId: string) =>
    asUser(() => tasks.forks.forkChatFromMessage({ chatId, subChatId, messageId }));
  await expect(forkAt(question!.id)).rejects.toThrow('FORK_POINT_UNAVAILABLE');
  const fork = await forkAt(answer!.id);
  const forked = fork.subChats[0]!;
  expect(fork.forkedFrom).toEqual({ chatId, name: null });
  expect(fork.worktreePath).toBe(read(chatId)?.worktreePath);
  expect(textsOf(forked.id)).toEqual(['first', 'One.']);

  await submit('third', { chatId: fork.id, subChatId: forked.id });
  await sessions.getRunningTurn(forked.id)?.completion;
  const { body } = tasks.account.backend.faultInjector.received.findLast(({ path: asked }) =>
    asked.endsWith('/messages'),
  )!;
  const said = ['One.', 'a later question', 'This conversation began earlier'].filter((words) =>
    JSON.stringify(body).includes(words),
  );
  expect(said).toEqual(['One.']);
  expect(JSON.stringify(body)).toContain(`${fork.id}/uploads/a.png`);

  await asUser(() => tasks.deletion.permanentlyDeleteChatsBatch([chatId]));
  const attachment = asUser(() => getAllMessagesBySubChat(forked.id))[0]?.parts[1];
  const copy = attachment?.type === 'data-file' ? attachment.data.filePath! : '';
  expect([existsSync(filePath), readFileSync(copy, 'utf8')]).toEqual([false, 'picture']);
  expect(existsSync(fork.worktreePath!)).toBe(true);
});

test('an application forks from an answer with the model that gave it', async () => {
  const tasks = await createTasks([{ text: 'One.' }, { text: 'Two.' }]);
  const { asUser } = tasks;
  const conversation = await tasks.beginAndWait('first');
  const [, answer] = asUser(() => getAllMessagesBySubChat(conversation.subChatId));
  const target = { ...conversation, messageId: answer!.id };
  const read = (id: string) =>
    getDatabase().select().from(subChats).where(eq(subChats.id, id)).get()!;
  const { sessionId, modelLevel, ext } = read(conversation.subChatId);
  const checkpoint = {
    messageId: answer!.id,
    sdkSessionId: sessionId!,
    sdkAssistantMessageId: answer!.metadata.sdkMessageUuid!,
    execution: { modelLevel, ext, runtimeStrategy: 'zezezizi-native' as const },
  };
  // The user has chosen another model since.
  getDatabase().update(subChats).set({ modelLevel: 'another', sessionId: null }).run();

  const offers = [
    checkpoint,
    { ...checkpoint, sdkSessionId: undefined, sdkAssistantMessageId: undefined },
    { ...checkpoint, execution: undefined },
    { ...checkpoint, messageId: 'another' },
  ];
  const isOffered = offers.map((offer) =>
    asUser(() => isConversationForkCheckpointAvailable(target, offer)),
  );
  expect(isOffered).toEqual([true, false, false, false]);
  const isRead = [offers[0], { ...checkpoint, sdkSessionId: undefined }].map(
    (offer) => forkCheckpointSchema.safeParse(offer).success,
  );
  expect(isRead).toEqual([true, false]);

  const fork = (offer: ForkCheckpoint) =>
    asUser(() => tasks.forks.forkConversationFromMessage(target, { checkpoint: offer }));
  await expect(fork(offers[2]!)).rejects.toMatchObject({ code: 'RESPONSE_UNAVAILABLE' });
  await expect(fork(offers[3]!)).rejects.toMatchObject({ code: 'INVALID_REQUEST' });
  const forked = await fork(checkpoint);
  expect(read(forked.subChats[0]!.id)).toMatchObject({ modelLevel, sessionId: expect.any(String) });
});

test('a failed or crashed fork leaves no rows or files and never shows in the trash', async () => {
  const before = await createTasks([{ text: 'One.' }]);
  const target = await before.beginAndWait('first');
  const bytes = Buffer.from('picture');
  const { chatId } = target;
  await before.workspaces.saveUpload(chatId, { name: 'a.png', bytes });
  const [, answer] = before.asUser(() => getAllMessagesBySubChat(target.subChatId));
  const fork = (copyUploads: ChatWorkspaces['copyUploads']) => {
    const workspaces = Object.assign(Object.create(before.workspaces) as ChatWorkspaces, {
      copyUploads,
    });
    const { forks } = createTestLifecycle(before, { workspaces });
    return before.asUser(() => forks.forkChatFromMessage({ ...target, messageId: answer!.id }));
  };
  const readFolders = () => readdirSync(path.join(before.directory, 'workspaces'));
  const folders = readFolders();
  const copyAndFail = async (...ids: [string, string]) => {
    await before.workspaces.copyUploads(...ids);
    throw new Error('The disk is full');
  };
  await expect(fork(copyAndFail)).rejects.toThrow('The disk is full');
  expect([readFolders(), countChats()]).toEqual([folders, 2]);

  void fork(async (...ids) => {
    await before.workspaces.copyUploads(...ids);
    return new Promise<never>(() => {});
  });
  await eventually(() => readFolders().length).toBe(folders.length + 1);
  const after = createTestLifecycle(await before.crash());
  expect(countChats()).toBe(3);
  expect(before.asUser(() => listDeletedChats())).toEqual([]);
  const { manager: accounts } = before.account;
  const stop = startIncompleteChatsRemoval({ accounts, getDeletion: () => after.deletion, log });
  await eventually(() => [readFolders(), countChats()]).toEqual([folders, 2]);
  stop();
  expect(after.textsOf(target.subChatId)).toEqual(['first', 'One.']);
});

test('a task can be restored from the trash, and permanent deletion removes its rows and files', async () => {
  const refusal = { error: { status: 400 } };
  const answers = [{ text: 'The answer ', end: 'hang' } as const, { text: 'Other.' }, refusal];
  const tasks = await createTasks(answers);
  const { asUser, deletion, read, submit, queue, sessions, directory } = tasks;
  const { chatId, subChatId } = await tasks.begin('first');
  await submit('waits', { chatId, subChatId });
  const readText = () => asUser(() => sessions.getSnapshot(subChatId))?.currentTextAcc;
  await eventually(readText).toBe('The answer ');
  const other = await tasks.beginAndWait('other');

  await asUser(() => deletion.moveToTrash([chatId]));
  expect(sessions.getRunningTurn(subChatId)).toBeUndefined();
  expect(asUser(() => listDeletedChats())).toMatchObject([{ id: chatId }]);
  await expect(submit('too late', { chatId, subChatId })).rejects.toThrow('CHAT_IN_TRASH');
  asUser(() => restoreDeletedChatsBatch([chatId]));
  expect(read(chatId)?.deletedAt).toBeNull();
  expect(asUser(() => queue.getQueueState(subChatId))).toMatchObject({
    paused: true,
    items: [{ prompt: 'waits' }],
  });
  expect(tasks.textsOf(subChatId)).toEqual(['first', 'The answer ']);

  // After a refusal the task goes on in a new engine session, but the transcript of the old one is still there.
  await submit('refused', { chatId, subChatId });
  await sessions.getRunningTurn(subChatId)?.completion;
  expect(read(chatId)?.subChats[0]?.sessionId).toBeNull();
  const workspace = read(chatId)!.worktreePath!;
  writeFileSync(path.join(workspace, 'result.md'), 'result');
  await asUser(() => deletion.moveToTrash([chatId]));
  await asUser(() => deletion.emptyChatTrash());
  expect([read(chatId), existsSync(workspace)]).toEqual([null, false]);
  expect(read(other.chatId)).not.toBeNull();
  const transcripts = readdirSync(path.join(directory, 'config/projects'), { recursive: true });
  expect(transcripts.filter((file) => String(file).endsWith('.jsonl'))).toHaveLength(1);
  for (const table of ['sub_chats', 'messages', 'agent_turn_inputs', 'session_drafts']) {
    const column = table === 'sub_chats' ? 'id' : 'sub_chat_id';
    const rows = getDatabase().$client.prepare(`SELECT 1 FROM ${table} WHERE ${column} = ?`);
    expect(rows.all(subChatId)).toEqual([]);
  }
  expect(getDatabase().$client.serialize().includes('The answer ')).toBe(false);
});

test('a message keeps an attachment that was stored for the next task, when that is deleted', async () => {
  const tasks = await createTasks([{ text: 'One.' }, { text: 'Two.' }]);
  const { asUser, workspaces, deletion } = tasks;
  const next = await tasks.beginAndWait('next');
  const bytes = Buffer.from('notes');
  const filePath = await workspaces.saveUpload(next.chatId, { name: 'a.md', bytes });
  const { subChatId } = await tasks.beginAndWait('first', {
    userMessageParts: [{ type: 'data-file', data: { filePath } }],
  });
  await asUser(() => deletion.permanentlyDeleteChatsBatch([next.chatId]));
  const attachment = asUser(() => getAllMessagesBySubChat(subChatId))[0]?.parts[0];
  const kept = attachment?.type === 'data-file' ? attachment.data.filePath! : '';
  expect([existsSync(filePath), readFileSync(kept, 'utf8')]).toEqual([false, 'notes']);
});
