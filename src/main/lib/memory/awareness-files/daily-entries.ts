import { and, inArray } from 'drizzle-orm';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { chatIdentityCondition } from '#main/lib/data/ownership.ts';
import { CodedError } from '#shared/errors.ts';
import type { DailyEntryView } from '#shared/memory/memory-records.ts';
import { scanMemoryContent } from '../store/threat-scan.ts';
import {
  buildChatBlock,
  containsChatAnchor,
  listDailyNotes,
  parseChatBlocks,
  readDailyNote,
  updateDailyNote,
} from '../tools/daily-notes.ts';
import { announceUserEdit } from './entry-list.ts';
import { forgetTraces } from './forget-traces.ts';

/** A note with the part of the file that it takes up. */
interface StoredEntry extends Omit<DailyEntryView, 'taskName'> {
  /** The id of its block. Handwritten text has none. */
  blockId: string | null;
  stored: string;
}

export type DailyEntryKey = Pick<DailyEntryView, 'date' | 'chatId' | 'text'>;

const headingStart = '## Session: ';

/** Lists the newest notes of all days that contain `query`, with the tasks that they come from. */
export async function listDailyEntries({
  query,
  limit,
}: {
  query: string;
  limit: number;
}): Promise<{ entries: DailyEntryView[]; hasMore: boolean }> {
  const wanted = query.trim().toLowerCase();
  const found: StoredEntry[] = [];
  for (const date of await listDailyNotes()) {
    const entries = parseDay(date, await readDailyNote(date)).toReversed();
    found.push(
      ...entries.filter(({ title, text }) => `${title}\n${text}`.toLowerCase().includes(wanted)),
    );
    if (found.length > limit) break;
  }
  const shown = found.slice(0, limit);
  const names = findTaskNames(shown.flatMap(({ chatId }) => chatId ?? []));
  return {
    entries: shown.map(({ date, chatId, title, text }) => {
      const name = names.get(chatId ?? '');
      return { date, chatId, title, text, taskName: name === undefined ? null : (name ?? title) };
    }),
    hasMore: found.length > limit,
  };
}

/** Changes a note. Throws `MEMORY_ENTRY_NOT_FOUND` if its task has changed it meanwhile. */
export async function updateDailyEntry(key: DailyEntryKey, newText: string): Promise<void> {
  const text = newText.trim();
  if (text === '' || containsChatAnchor(text)) throw new CodedError('INVALID_INPUT');
  const refusal = scanMemoryContent(text);
  if (refusal !== null) throw new CodedError('MEMORY_REJECTED', { message: refusal });
  await replaceEntry(key, ({ blockId, title }) =>
    blockId === null ? text : buildChatBlock(blockId, title, text),
  );
}

export async function deleteDailyEntry(key: DailyEntryKey): Promise<void> {
  await replaceEntry(key, () => '');
}

async function replaceEntry(
  key: DailyEntryKey,
  write: (entry: StoredEntry) => string,
): Promise<void> {
  const { date, chatId, text } = key;
  await updateDailyNote(date, (day) => {
    const entries = parseDay(date, day);
    const edited = entries.find((entry) => entry.chatId === chatId && entry.text === text);
    if (!edited) throw new CodedError('MEMORY_ENTRY_NOT_FOUND');
    const parts = entries.map((entry) => (entry === edited ? write(entry) : entry.stored));
    const kept = parts.filter((part) => part !== '');
    return kept.length === 0 ? '' : `${kept.join('\n\n')}\n`;
  });
  announceUserEdit(`memory/${date}.md`);
  await forgetTraces([text]);
}

/** Splits the notes of a day into the blocks of its conversations and what was written by hand between them. */
function parseDay(date: string, day: string): StoredEntry[] {
  const entries: StoredEntry[] = [];
  const addHandwritten = (part: string): void => {
    const text = part.trim();
    if (text === '') return;
    entries.push({ date, blockId: null, chatId: null, title: '', text, stored: text });
  };
  let position = 0;
  for (const { id: blockId, chatId, text: stored } of parseChatBlocks(day)) {
    const start = day.indexOf(stored, position);
    addHandwritten(day.slice(position, start));
    const lines = stored.split('\n').slice(1, -1);
    const heading = lines[0]?.startsWith(headingStart) ? lines.shift() : undefined;
    const title = heading?.slice(headingStart.length) ?? '';
    const text = lines.join('\n').trim();
    entries.push({ date, blockId, chatId, title, text, stored });
    position = start + stored.length;
  }
  addHandwritten(day.slice(position));
  return entries;
}

function findTaskNames(chatIds: readonly string[]): Map<string, string | null> {
  if (chatIds.length === 0) return new Map();
  const rows = getDatabase()
    .select({ id: chats.id, name: chats.name })
    .from(chats)
    .where(and(inArray(chats.id, [...chatIds]), chatIdentityCondition()))
    .all();
  return new Map(rows.map(({ id, name }) => [id, name]));
}
