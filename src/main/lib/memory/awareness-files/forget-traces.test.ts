import { readdirSync, readFileSync, statSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { saveMessage } from '#main/lib/data/messages/message-writes.ts';
import { getIdentitySdkDataDir } from '#main/lib/data/paths/path-manager.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { getNudgeLogs } from '../nudges/nudge-log.ts';
import { createBackup, recoverFromBackups } from '../store/reflection-backup.ts';
import { cleanupHostAwarenessForDelete } from '../reminders/delete-cleanup.ts';
import { MemorySearchService } from '../search/memory-search-service.ts';
import { DEFAULT_AGENT_NAME } from '../store/awareness-paths.ts';
import { useMemoryHome } from '../test/memory-home.ts';
import { handleMemoryWrite } from '../tools/memory-write.ts';
import { deleteDailyEntry, listDailyEntries } from './daily-entries.ts';
import { deleteMemoryEntry, listMemoryEntries } from './entry-list.ts';

useMemoryHome();

const secret = 'Takes antihistamines';

/** Returns everything that still quotes the secret. */
async function findTraces(): Promise<string[]> {
  const directory = getIdentitySdkDataDir();
  const files = readdirSync(directory, { recursive: true, encoding: 'utf8' }).filter((name) => {
    const file = path.join(directory, name);
    return statSync(file).isFile() && readFileSync(file, 'utf8').includes('antihistamines');
  });
  const { results } = await MemorySearchService.getInstance().search('antihistamines');
  const { logs } = getNudgeLogs();
  return [...files, ...results.map(({ text }) => text), ...logs.map(({ title }) => title)];
}

it.each(['user', 'daily'])('leaves no trace of a deleted entry of the target "%s"', (target) =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const { chatId, subChatId } = createTestConversation({ owner: target });
    const parts = [{ type: 'text', text: secret } as const];
    saveMessage({ chatId, subChatId, message: { id: 'q', role: 'user', parts, metadata: {} } });
    await handleMemoryWrite(
      { action: 'add', target, content: secret, title: secret },
      { writer: 'agent', subChatId, sourceChatId: chatId },
    );
    await createBackup(DEFAULT_AGENT_NAME, 'user');
    expect(await findTraces()).not.toEqual([]);
    if (target === 'user') await deleteMemoryEntry('user', secret);
    else await deleteDailyEntry((await listDailyEntries({ query: '', limit: 1 })).entries[0]!);
    expect(await findTraces()).toEqual([]);
    await recoverFromBackups(DEFAULT_AGENT_NAME);
    expect(await listMemoryEntries()).toEqual([]);
  }, target),
);

it('finds the notes of a deleted task no more', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const { chatId, subChatId } = createTestConversation({ owner: 'task' });
    await handleMemoryWrite(
      { action: 'add', target: 'daily', content: secret },
      { writer: 'agent', subChatId, sourceChatId: chatId },
    );
    expect(await findTraces()).not.toEqual([]);
    await cleanupHostAwarenessForDelete([subChatId]);
    expect(await findTraces()).toEqual([]);
  }, 'task'));
