import { existsSync } from 'node:fs';
import { beforeAll, expect, test } from 'vitest';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { getNudgeLogs, insertMemorySavedLog } from '../nudges/nudge-log.ts';
import { MemorySearchService } from '../search/memory-search-service.ts';
import { useMemoryHome } from '../test/memory-home.ts';
import { buildChatBlock, getDailyNotePath, updateDailyNote } from '../tools/daily-notes.ts';
import { clearMemory } from './clear-memory.ts';
import { deleteDailyEntry, listDailyEntries, updateDailyEntry } from './daily-entries.ts';
import { addMemoryEntry, listMemoryEntries } from './entry-list.ts';
import { readMemoryDocument } from './memory-documents.ts';

useMemoryHome();
beforeAll(() => AppProfile.bootstrap(profileDefinition));

const write = (date: string, ...parts: string[]) => updateDailyNote(date, () => parts.join('\n'));
const list = async (query = '', limit = 10) => listDailyEntries({ query, limit });

test('the user edits one note of a day, and the others stay as they are', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const { chatId } = createTestConversation({ owner: 'ann', name: 'Tea shop' });
    const gone = buildChatBlock('gone', 'Old task', 'Sent the invoice');
    await write('2026-02-27', gone);
    await write('2026-03-01', 'By hand', buildChatBlock(chatId, 'Tea', 'Chose 绿茶'), 'At the end');
    const { entries } = await list();
    expect(entries).toEqual([
      { date: '2026-03-01', chatId: null, title: '', text: 'At the end', taskName: null },
      { date: '2026-03-01', chatId, title: 'Tea', text: 'Chose 绿茶', taskName: 'Tea shop' },
      { date: '2026-03-01', chatId: null, title: '', text: 'By hand', taskName: null },
      {
        date: '2026-02-27',
        chatId: 'gone',
        title: 'Old task',
        text: 'Sent the invoice',
        taskName: null,
      },
    ]);
    expect(await list('', 2)).toMatchObject({ entries: entries.slice(0, 2), hasMore: true });
    expect(await list('INVOICE')).toMatchObject({ entries: [entries[3]], hasMore: false });

    const [, tea, , invoice] = entries;
    await updateDailyEntry(tea!, ' Chose\n乌龙茶 ');
    await expect(updateDailyEntry(tea!, 'Chose coffee')).rejects.toThrow('MEMORY_ENTRY_NOT_FOUND');
    for (const text of ['', buildChatBlock('x', 'x', 'x')]) {
      await expect(updateDailyEntry(invoice!, text)).rejects.toThrow('INVALID_INPUT');
    }
    const texts = (await list()).entries.map(({ text }) => text);
    expect(texts).toEqual(['At the end', 'Chose\n乌龙茶', 'By hand', 'Sent the invoice']);

    await deleteDailyEntry(invoice!);
    expect(existsSync(getDailyNotePath('2026-02-27'))).toBe(false);
    expect((await list()).entries).toHaveLength(3);
  }, 'ann'));

test('deleting everything leaves only the persona and the instructions', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    await addMemoryEntry({ target: 'user', text: 'Drinks 绿茶', importance: 'critical' });
    await addMemoryEntry({ target: 'user', text: '- drinks 绿茶.' });
    expect(await listMemoryEntries()).toMatchObject([{ importance: 'critical' }]);
    await write('2026-03-01', 'Bought 绿茶');
    const saved = { title: 'Drinks 绿茶', preview: null, awarenessTarget: 'user' };
    insertMemorySavedLog({ ...saved, subChatId: null, reviewId: null });
    const search = MemorySearchService.getInstance();
    expect((await search.search('绿茶')).results).toHaveLength(2);
    const persona = await readMemoryDocument('SOUL.md');

    await clearMemory();
    expect(await listMemoryEntries()).toEqual([]);
    expect(await list()).toEqual({ entries: [], hasMore: false });
    expect(getNudgeLogs().total).toBe(0);
    expect((await search.search('绿茶')).results).toEqual([]);
    expect(persona.content).toContain('office work');
    expect(await readMemoryDocument('SOUL.md')).toEqual(persona);
  }, 'clear'));
