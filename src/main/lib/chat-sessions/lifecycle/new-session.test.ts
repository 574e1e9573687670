import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { getChatWithDetails } from '#main/lib/data/chats/read-chats.ts';
import { addChatDirectories } from '#main/lib/data/chats/update-chats.ts';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { arrangeLongTurn } from '../test/long-turn.ts';
import { createTestChat } from '../test/test-chat.ts';
import {
  copySessionDataToSdkProject,
  createNewSubChat,
  readSubChatSessionBinding,
} from './new-session.ts';
import { cleanupSubChatResources } from './sub-chat-cleanup.ts';

test('a new conversation drops the extra directories, and a failed check writes nothing', async () => {
  const { asUser, routes } = await createTestChat();
  await asUser(async () => {
    addChatDirectories('chat', ['/reports']);
    const refuse = () => {
      throw new Error('Refused');
    };
    await expect(createNewSubChat('chat', routes, refuse)).rejects.toThrow('Refused');
    expect(getChatWithDetails('chat')?.subChats).toHaveLength(1);
    const created = await createNewSubChat('chat', routes);
    expect(getChatWithDetails('chat')?.additionalDirectories).toEqual([]);
    expect(created.success && readSubChatSessionBinding(created.subChatId)).toMatchObject({
      chatId: 'chat',
      sessionId: null,
    });
    expect(await createNewSubChat('gone', routes)).toEqual({
      success: false,
      error: 'Chat not found',
    });
  });
});

test('a clean-up stops the turn and runs every step although one fails', async () => {
  const chat = await createTestChat();
  const { begun } = arrangeLongTurn(chat, []);
  await chat.submit('Go');
  await begun();
  const done: string[] = [];
  const deps = { ...chat, unwatch: () => done.push('unwatch'), log: silentLogger };
  const releases = [() => Promise.reject(new Error('Stuck')), () => done.push('grants')];
  await expect(
    chat.asUser(() => cleanupSubChatResources('sub-chat', deps, releases)),
  ).rejects.toThrow('Stuck');
  await chat.idle();
  expect(done).toEqual(['grants', 'unwatch']);
  expect(chat.messages()[1]?.metadata.taskStatus).toBe('cancelled');
});

test('session data is copied once, and only under a safe id', async () => {
  const [source, home] = [temporaryDirectory(), temporaryDirectory()];
  const target = path.join(home, 'projects', '-work');
  mkdirSync(path.join(source, 's1'));
  for (const content of ['first', 'second']) {
    writeFileSync(path.join(source, 's1.jsonl'), content);
    await copySessionDataToSdkProject(source, 's1', '/work', home);
  }
  expect(readdirSync(target)).toEqual(['s1', 's1.jsonl']);
  expect(readFileSync(path.join(target, 's1.jsonl'), 'utf8')).toBe('first');
  await expect(copySessionDataToSdkProject(source, '../s1', '/work', home)).rejects.toThrow(
    'SESSION_ID_INVALID',
  );
});
