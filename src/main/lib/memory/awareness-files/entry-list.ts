import { and, eq, inArray } from 'drizzle-orm';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { chatIdentityCondition } from '#main/lib/data/ownership.ts';
import { CodedError } from '#shared/errors.ts';
import {
  importanceSchema,
  type MemoryEntryView,
  type MemoryImportance,
  type MemoryTarget,
  memoryTargetSchema,
} from '#shared/memory/memory-records.ts';
import { getCloudMemoryAccess } from '../cloud-memory-access.ts';
import { memoryChanged } from '../memory-events.ts';
import { MemorySearchService } from '../search/memory-search-service.ts';
import { DEFAULT_AGENT_NAME } from '../store/awareness-paths.ts';
import { computeEntryMetaHash, getEntryMetaMap, setEntryMeta } from '../store/entry-meta.ts';
import { containsEntryDelimiter, joinEntries } from '../store/entry-text.ts';
import { MemoryStore } from '../store/memory-store.ts';
import { memoryFileNames } from '../store/store-response.ts';
import { scanMemoryContent } from '../store/threat-scan.ts';
import { forgetTraces } from './forget-traces.ts';

/** Lists all that is remembered about the user and the work, with the task that each entry comes from. */
export async function listMemoryEntries(): Promise<MemoryEntryView[]> {
  const store = MemoryStore.getInstance();
  await store.loadFromDisk();
  const lists = await Promise.all(
    memoryTargetSchema.options.map(async (target) => {
      const entries = store.getEntries(target);
      const known = await getEntryMetaMap(store.agentName, entries, target);
      const shared = findCloudEntries(target);
      return entries.map((text) => ({
        target,
        text,
        meta: { ...known.get(computeEntryMetaHash(text)), ...shared.get(text) },
      }));
    }),
  );
  const rows = lists.flat();
  const sources = findSources(rows.flatMap(({ meta }) => meta.sourceSubChatId ?? []));
  return rows.map(({ target, text, meta }) => ({
    target,
    text,
    importance: meta.importance ?? 'normal',
    createdAt: meta.createdAt || null,
    source: sources.get(meta.sourceSubChatId ?? '') ?? null,
  }));
}

/** Adds an entry that the user has written. One that says the same as another is not added again. */
export async function addMemoryEntry(entry: {
  target: MemoryTarget;
  text: string;
  importance?: MemoryImportance;
}): Promise<void> {
  const { target, importance } = entry;
  const text = assertEntryText(entry.text);
  await editEntries(target, (entries) => [...entries, text]);
  if (importance) await setEntryMeta(DEFAULT_AGENT_NAME, text, { importance }, target);
}

/** Changes an entry's text and importance. Throws `MEMORY_ENTRY_NOT_FOUND` if an agent has changed it meanwhile. */
export async function updateMemoryEntry(edit: {
  target: MemoryTarget;
  text: string;
  newText: string;
  importance?: MemoryImportance;
}): Promise<void> {
  const { target, text, importance } = edit;
  const newText = assertEntryText(edit.newText);
  await editEntries(target, (entries) => entries.with(positionOf(entries, text), newText));
  if (importance) await setEntryMeta(DEFAULT_AGENT_NAME, newText, { importance }, target);
}

export async function deleteMemoryEntry(target: MemoryTarget, text: string): Promise<void> {
  await editEntries(target, (entries) => entries.toSpliced(positionOf(entries, text), 1));
}

/**
 * Applies the user's edit to the entries. What is new has to pass the same checks as what agents write. `change` may
 * throw to keep the entries.
 */
export async function editEntries(
  target: MemoryTarget,
  change: (entries: readonly string[]) => readonly string[],
): Promise<void> {
  const store = MemoryStore.getInstance();
  let removed: readonly string[] = [];
  await store.replaceEntries(target, (entries) => {
    const next = change(entries);
    removed = entries.filter((entry) => !next.includes(entry));
    const refusal = next
      .filter((entry) => !entries.includes(entry))
      .map(scanMemoryContent)
      .find((reason) => reason !== null);
    if (refusal) throw new CodedError('MEMORY_REJECTED', { message: refusal });
    const size = Buffer.byteLength(joinEntries(next));
    if (size > store.getByteLimit(target) && size > store.getByteCount(target)) {
      throw new CodedError('MEMORY_FILE_TOO_LARGE');
    }
    return next;
  });
  announceUserEdit(memoryFileNames[target]);
  await forgetTraces(removed);
}

/** Tells the search and the windows that the user has changed a file. */
export function announceUserEdit(name: string): void {
  MemorySearchService.getInstance().markDirty(name);
  memoryChanged.emit({ subChatId: '', files: [{ displayName: name }] });
}

function assertEntryText(text: string): string {
  const trimmed = text.trim();
  if (trimmed === '' || containsEntryDelimiter(trimmed)) throw new CodedError('INVALID_INPUT');
  return trimmed;
}

/** Returns what the cloud memory knows about the entries, which another device may have written. */
function findCloudEntries(
  target: MemoryTarget,
): Map<string, { importance: MemoryImportance; createdAt: number }> {
  const core = getCloudMemoryAccess().getService(DEFAULT_AGENT_NAME)?.getCore();
  const file = core?.files.find(({ path }) => path === `/${memoryFileNames[target]}`);
  return new Map(
    file?.rows.map(({ content, entry: { importance, createdAt } }) => [
      content,
      { importance: importanceSchema.catch('normal').parse(importance), createdAt },
    ]),
  );
}

function positionOf(entries: readonly string[], text: string): number {
  const position = entries.indexOf(text);
  if (position === -1) throw new CodedError('MEMORY_ENTRY_NOT_FOUND');
  return position;
}

/** Returns the tasks of the conversations, by conversation. */
function findSources(subChatIds: readonly string[]): Map<string, MemoryEntryView['source']> {
  if (subChatIds.length === 0) return new Map();
  const rows = getDatabase()
    .select({ subChatId: subChats.id, chatId: chats.id, name: chats.name })
    .from(subChats)
    .innerJoin(chats, eq(chats.id, subChats.chatId))
    .where(and(inArray(subChats.id, [...subChatIds]), chatIdentityCondition()))
    .all();
  return new Map(rows.map((row) => [row.subChatId, row]));
}
