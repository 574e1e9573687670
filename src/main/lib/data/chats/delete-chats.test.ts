import { readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { closeDatabase, getDatabase } from '../db/database.ts';
import { removeOldCopies } from '../db/kept-copies.ts';
import { appendMessages } from '../messages/message-writes.ts';
import { indexPendingMessages } from '../messages/search-index.ts';
import { deleteChat } from './delete-chats.ts';

function addTask(text: string, count: number): string {
  const conversation = createTestConversation();
  const parts = [{ type: 'text' as const, text }];
  const messages = Array.from({ length: count }, (_, index) => ({
    id: String(index),
    role: 'user' as const,
    parts,
  }));
  appendMessages({ ...conversation, messages });
  return conversation.chatId;
}

it.each([
  ['short', 1],
  ['long', 50_000],
])(
  'leaves none of the %s text of a permanently deleted task in the data folder',
  async (_, count) => {
    const file = openTestDatabase().$client.name;
    const folder = path.dirname(file);
    const filesWith = (text: string) =>
      readdirSync(folder).filter((name) => readFileSync(path.join(folder, name)).includes(text));
    await runWithTestIdentity(async () => {
      addTask('An ordinary question', 300);
      const secret = addTask('My diagnosis is zanzibarosis'.repeat(count), 1);
      indexPendingMessages(Infinity);
      getDatabase().$client.pragma('wal_checkpoint(TRUNCATE)');
      const copies = ['before-update', 'damaged-20260101', 'damaged-20260102-incomplete'];
      for (const copy of copies) writeFileSync(`${file}.${copy}`, readFileSync(file));
      await deleteChat(secret);
      indexPendingMessages(Infinity);
    });
    closeDatabase();
    // A file that could not be recovered completely may hold other tasks that are nowhere else.
    const [incomplete = '', ...others] = filesWith('zanzibarosis');
    expect([incomplete, others]).toEqual(['test.db.damaged-20260102-incomplete', []]);
    removeOldCopies(file);
    expect(filesWith('zanzibarosis')).toEqual([incomplete]);
    utimesSync(path.join(folder, incomplete), 0, 0);
    removeOldCopies(file);
    expect(filesWith('My diagnosis is')).toEqual([]);
  },
);

it('deletes a large task without needing as much space again', async () => {
  const { $client } = openTestDatabase();
  await runWithTestIdentity(async () => {
    const chatId = addTask('x'.repeat(1_000_000), 30);
    $client.pragma('wal_checkpoint(TRUNCATE)');
    let largestLog = 0;
    const timer = setInterval(() => {
      largestLog = Math.max(largestLog, statSync(`${$client.name}-wal`).size);
    }, 0);
    await deleteChat(chatId);
    clearInterval(timer);
    expect(largestLog).toBeLessThan(15_000_000);
    expect($client.prepare('SELECT count(*) FROM messages').pluck().get()).toBe(0);
  });
});
