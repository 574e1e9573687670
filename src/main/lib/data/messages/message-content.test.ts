import { spawn } from 'node:child_process';
import { once } from 'node:events';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { beforeEach, expect, it } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { migrationsFolder, openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { extractSearchableTextFromParts } from '#shared/messages/searchable-text.ts';
import { copyMessages, replaceInCopiedMessages } from '../chats/copy-conversation.ts';
import { closeDatabase, getDatabase, initDatabase, prepared } from '../db/database.ts';
import { openApplicationDatabase } from '../db/open-database.ts';
import { recoverDatabase } from '../db/recover-database.ts';
import { readMigrations } from '../db/migrations.ts';
import { listMessagePage } from './history-pages.ts';
import { searchableTextSql } from './message-content.ts';
import { getAllMessagesBySubChat, getMessageById } from './message-lookups.ts';
import { searchMessagesGlobal, searchMessagesInSubChat } from './message-search.ts';
import { deleteMessageById, saveMessage } from './message-writes.ts';
import { indexPendingMessages } from './search-index.ts';
import { growingAnswer } from './test/growing-answer.ts';

let conversation: { chatId: string; subChatId: string };

beforeEach(() => {
  openTestDatabase();
  conversation = createTestConversation();
});

function save(parts: MessagePart[], id = 'answer'): void {
  saveMessage({ ...conversation, message: { id, role: 'assistant', parts } });
}

const textPart = (text: string): MessagePart => ({ type: 'text', text });
const countPieces = () =>
  prepared<{ count: number }>('SELECT count(*) AS count FROM message_pieces').get({})!.count;

function reopen(file: string): void {
  const { database } = openApplicationDatabase(file, migrationsFolder);
  initDatabase({ consume: () => database });
}

function readSearchableText(): string {
  return prepared<{ text: string }>(`SELECT ${searchableTextSql()} AS text FROM messages`).get({})!
    .text;
}

/** SQLite cannot store half of a surrogate pair in plain text. */
function withoutHalves(text: string): string {
  return Buffer.from(text).toString().replaceAll('\ufffd', '');
}

it('keeps a growing answer as it was last saved when the process is killed', async () => {
  const seed = Math.floor(Math.random() * 1e6);
  const { chatId, subChatId } = conversation;
  const file = getDatabase().$client.name;
  closeDatabase();
  const program = path.join(import.meta.dirname, 'test/stream-writer.ts');
  const args = ['--import', 'tsx', program, file, chatId, subChatId, String(seed)];
  const writer = spawn(process.execPath, args);
  const end = 15 + Math.random() * 30;
  let saves = 0;
  writer.stdout.on('data', ({ length }: Buffer) => {
    saves += length;
    if (saves > end) writer.kill('SIGKILL');
  });
  await once(writer, 'close');
  reopen(file);

  // The writer may have been killed between its last save and the report.
  const states = growingAnswer(seed);
  for (let number = 1; number < saves; number += 1) states.next();
  const expected = [states.next().value, states.next().value];
  const { parts } = runWithTestIdentity(() => getMessageById(subChatId, 'answer'))!;
  const isKept = expected.some((state) => isDeepStrictEqual(state, parts));
  expect([seed, isKept]).toEqual([seed, true]);
}, 60_000);

it('reads every state of a growing answer as it was saved, and writes only what is new', () => {
  const seed = Math.floor(Math.random() * 1e6);
  runWithTestIdentity(() => {
    const states = growingAnswer(seed);
    for (let number = 0; number < 25; number += 1) {
      const parts = states.next().value!;
      save(parts);
      const stored = getMessageById(conversation.subChatId, 'answer')!;
      const text = withoutHalves(extractSearchableTextFromParts(parts));
      const isSame = [
        isDeepStrictEqual(stored.parts, parts),
        withoutHalves(readSearchableText()) === text,
      ];
      expect([seed, number, ...isSame]).toEqual([seed, number, true, true]);
    }

    const long = 'words '.repeat(300_000);
    save([textPart(long)]);
    const { $client } = getDatabase();
    const countChanges = () => $client.prepare('SELECT total_changes()').pluck().get() as number;
    const before = countChanges();
    save([textPart(`${long}end`)]);
    expect(countChanges() - before).toBeLessThan(5);
    save([textPart('short')]);
    expect(countPieces()).toBe(0);

    // Earlier versions left every text in its row.
    prepared('UPDATE messages SET parts = $parts').run({ parts: JSON.stringify([textPart(long)]) });
    const { parts } = getMessageById(conversation.subChatId, 'answer')!;
    expect(isDeepStrictEqual(parts, [textPart(long)])).toBe(true);
  });
});

it('finds, copies and deletes a long message like a short one', async () => {
  await runWithTestIdentity(async () => {
    const { chatId, subChatId } = conversation;
    // Without spaces, some of the paths and the words lie where the text is cut.
    const file = `(/home/${chatId}/uploads/预算报告.pdf)`;
    const text = file.repeat(30_000);
    save([textPart(`${text} zanzibar`)]);
    expect(listMessagePage({ subChatId }).messages[0]!.parts).toEqual([
      textPart(`${text} zanzibar`),
    ]);
    indexPendingMessages(Infinity);
    save([textPart(`${text} zanzibar madagascar`)]);
    indexPendingMessages(Infinity);
    for (const query of ['zanzibar', 'madagascar', '预算报告']) {
      expect(searchMessagesGlobal({ query, limit: 5 })).toMatchObject([{ messageId: 'answer' }]);
      expect(searchMessagesInSubChat({ subChatId, query })).toHaveLength(1);
    }

    const copy = createTestConversation();
    await copyMessages(conversation, copy, 0);
    replaceInCopiedMessages(copy.subChatId, [['zanzibar', 'tanzania']]);
    const copied = getMessageById(copy.subChatId, 'answer')!.parts;
    const expected = `${text.replaceAll(chatId, copy.chatId)} tanzania madagascar`;
    expect(isDeepStrictEqual(copied, [textPart(expected)])).toBe(true);
    for (const id of [subChatId, copy.subChatId]) {
      deleteMessageById({ subChatId: id, messageId: 'answer' });
    }
    expect(countPieces()).toBe(0);
    indexPendingMessages(Infinity);
    expect(searchMessagesGlobal({ query: 'zanzibar', limit: 5 })).toEqual([]);
  });
});

it('keeps the text of a message that has lost a piece to damage', () => {
  const { subChatId } = conversation;
  const text = 'A long answer. '.repeat(100_000);
  runWithTestIdentity(() => {
    for (const id of ['whole', 'cut']) save([textPart(text)], id);
    const { $client } = getDatabase();
    $client.exec(`DELETE FROM message_pieces WHERE field = 'parts' AND number = 0
      AND message_row_id = (SELECT row_id FROM messages WHERE message_id = 'cut')`);
    closeDatabase();
    recoverDatabase($client.name, readMigrations(migrationsFolder));
    reopen($client.name);
    const recovered = getAllMessagesBySubChat(subChatId).map(({ parts }) => parts);
    expect(isDeepStrictEqual(recovered, [[textPart(text)], [textPart(text)]])).toBe(true);
  });
});
