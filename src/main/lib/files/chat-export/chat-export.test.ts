import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { appendMessage } from '#main/lib/data/messages/message-writes.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { exportChat } from './chat-export.ts';

test('only the owner can export a task, to the chosen file', async () => {
  openTestDatabase();
  const folder = temporaryDirectory();
  const ids = createTestConversation({ name: 'Plan / "Q3"' });
  const save =
    (ending: string) =>
    async (_window: null, { name }: { name?: string }): Promise<string> =>
      path.join(folder, path.parse(name!).name + ending);
  await runWithTestIdentity(async () => {
    for (const [id, role, text] of [
      ['a', 'user', 'Hello'],
      ['b', 'assistant', 'Good **morning**'],
    ] as const) {
      appendMessage({ ...ids, message: { id, role, parts: [{ type: 'text', text }] } });
    }
    expect(await exportChat(ids.chatId, { save: async () => null })).toBeNull();
    await exportChat(ids.chatId, { save: save('.md') });
    await exportChat(ids.chatId, { save: save('.txt') });
  });
  const read = (file: string): string =>
    readFileSync(path.join(folder, file), 'utf8').replace(/\d{4}-.*Z/, 'NOW');
  expect(read('Plan Q3.md')).toBe(
    '# Plan / "Q3"\n\n**Exported:** NOW\n\n---\n\n### **You**\n\nHello\n\n### **Assistant**\n\nGood **morning**\n\n',
  );
  expect(read('Plan Q3.txt')).toBe(
    '# Plan / "Q3"\nexported: NOW\n\n---\n\nYou:\nHello\n\nAssistant:\nGood **morning**\n\n',
  );
  const other = runWithTestIdentity(() => exportChat(ids.chatId, { save: save('.md') }), 'bob');
  await expect(other).rejects.toThrow('IDENTITY_OWNER_MISMATCH');
});
