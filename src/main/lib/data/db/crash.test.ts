import { spawn } from 'node:child_process';
import { once } from 'node:events';
import path from 'node:path';
import { expect, it } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { migrationsFolder, openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { getAllMessagesBySubChat } from '../messages/message-lookups.ts';
import { searchMessagesGlobal } from '../messages/message-search.ts';
import { indexPendingMessages } from '../messages/search-index.ts';
import { readSidebarLayout } from '../sidebar/sidebar-layout.ts';
import { listActiveTasks } from '../sidebar/sidebar-tasks.ts';
import { TurnInputRepository } from '../turn-inputs/turn-input-repository.ts';
import { closeDatabase, initDatabase } from './database.ts';
import { openApplicationDatabase } from './open-database.ts';

it('keeps every accepted input, once and in order, when it is killed', async () => {
  const file = openTestDatabase().$client.name;
  const { chatId, subChatId } = createTestConversation();
  closeDatabase();

  const program = path.join(import.meta.dirname, 'test/crash-writer.ts');
  const writer = spawn(process.execPath, ['--import', 'tsx', program, file, chatId, subChatId]);
  const end = 500 + Math.random() * 5000;
  let output = '';
  writer.stdout.on('data', (text: Buffer) => {
    output += text.toString();
    if (output.length > end) writer.kill('SIGKILL');
  });
  await once(writer, 'close');
  const accepted = output.trim().split('\n');

  const { database, recovery } = openApplicationDatabase(file, migrationsFolder);
  initDatabase({ consume: () => database });
  expect(recovery).toBeUndefined();
  expect(database.$client.pragma('integrity_check', { simple: true })).toBe('ok');
  expect(database.$client.pragma('foreign_key_check')).toEqual([]);

  runWithTestIdentity(() => {
    const queue = new TurnInputRepository();
    queue.recoverInterruptedTurnInputs(subChatId);
    const messages = getAllMessagesBySubChat(subChatId);
    const asked = messages.filter(({ role }) => role === 'user').map(({ id }) => id);
    const waiting = queue.getSnapshot(subChatId).items.map(({ id }) => id);
    const found = [...asked, ...waiting];
    // The writer may have been killed between storing its last input and reporting it.
    expect(found.slice(0, accepted.length)).toEqual(accepted);
    expect(found.length - accepted.length).toBeLessThanOrEqual(1);
    expect(asked.length).toBeGreaterThan(0);
    indexPendingMessages(Infinity);
    expect(searchMessagesGlobal({ query: 'yes', limit: 1 })).toHaveLength(3);

    // Every task must have its first message. Only the last one may lack its sidebar position.
    const tasks = listActiveTasks(10_000).filter(({ id }) => id !== chatId);
    const first = database.$client.prepare(
      `SELECT count(*) FROM session_drafts JOIN agent_turn_inputs ON submission_id = agent_turn_inputs.id
       JOIN sub_chats ON sub_chats.id = session_drafts.sub_chat_id`,
    );
    expect(first.pluck().get()).toBe(tasks.length);
    const { pinnedTaskIds } = readSidebarLayout();
    const unplaced = tasks.filter(({ id }) => !pinnedTaskIds.includes(id));
    expect(pinnedTaskIds.length + unplaced.length).toBe(tasks.length);
    expect(unplaced.length).toBeLessThanOrEqual(1);
  });
}, 60_000);
