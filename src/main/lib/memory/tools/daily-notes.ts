import { readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { eq, sql } from 'drizzle-orm';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { cutText } from '#shared/cut-text.ts';
import { errorCode } from '#shared/errors.ts';
import { DAILY_MEMORY_PATTERN } from '#shared/memory/memory-files.ts';
import { cloudMemory, hasCloudMemoryProjection } from '../cloud-memory.ts';
import { DEFAULT_AGENT_NAME, getLocalMemoryDirectory } from '../store/awareness-paths.ts';
import { writeAwarenessFile } from '../store/awareness-writer.ts';
import { withFileLock } from '../store/file-lock.ts';
import { AwarenessIdentityContext } from '../store/identity-context.ts';
import { readEditedTextFile } from '../store/text-file.ts';

/** What one conversation has noted on a day. */
export interface ChatBlock {
  /** Names the conversation in the anchor lines; see `getDailyNoteId`. */
  id: string;
  chatId: string;
  /** The whole block with its two anchor lines. */
  text: string;
}

const anchor = /<!--\s*(?:\/\s*)?memory-chat:/i;
const blocks = /<!-- memory-chat:([^\s<>]+) -->\n[\s\S]*?<!-- \/memory-chat:\1 -->/g;
const maxTitleLength = 200;

/** Returns the user's date as "2026-03-01". */
export function getTodayDate(now = new Date()): string {
  const [month, day] = [now.getMonth() + 1, now.getDate()].map((part) =>
    String(part).padStart(2, '0'),
  );
  return `${now.getFullYear()}-${month}-${day}`;
}

export function getDailyNotesDirectory(agentName?: string): string {
  return path.join(getLocalMemoryDirectory(agentName), 'memory');
}

export function getDailyNotePath(date: string, agentName?: string): string {
  return path.join(getDailyNotesDirectory(agentName), `${date}.md`);
}

/**
 * Returns the id under which the conversation writes its notes. The task's first conversation uses the task's id, and
 * later ones, such as those after "/new" in a chat app, add their own.
 */
export function getDailyNoteId(chatId: string, subChatId: string | undefined): string {
  if (subChatId === undefined) return chatId;
  const first = getDatabase()
    .select({ id: subChats.id })
    .from(subChats)
    .where(eq(subChats.chatId, chatId))
    .orderBy(subChats.createdAt, sql`rowid`)
    .get();
  return first === undefined || first.id === subChatId ? chatId : `${chatId}.${subChatId}`;
}

/** Returns whether the text would end its own block or begin another one. */
export function containsChatAnchor(text: string): boolean {
  return anchor.test(text);
}

export function buildChatBlock(id: string, title: string, content: string): string {
  if (!/^[^\s<>]+$/.test(id)) throw new Error('Daily memory belongs to a task');
  const text = title
    .replaceAll(/<!--|-->/g, ' ')
    .replaceAll(/\p{C}|\s+/gu, ' ')
    .replaceAll(/ {2,}/g, ' ')
    .trim();
  return [
    `<!-- memory-chat:${id} -->`,
    `## Session: ${cutText(text, maxTitleLength)}`,
    content,
    `<!-- /memory-chat:${id} -->`,
  ].join('\n');
}

export function parseChatBlocks(text: string): ChatBlock[] {
  return Array.from(text.matchAll(blocks), ([block, id = '']) => ({
    id,
    chatId: chatIdOf(id),
    text: block,
  }));
}

/** Puts the block in the place of the earlier one with this id, or at the end. */
export function replaceOrAppend(text: string, id: string, block: string): string {
  const existing = parseChatBlocks(text).find((each) => each.id === id);
  if (existing) return text.replace(existing.text, () => block);
  const before = text.trimEnd();
  return before === '' ? `${block}\n` : `${before}\n\n${block}\n`;
}

/**
 * Changes the notes of a day while no other task writes them, and deletes the file if none are left. Returns false,
 * and leaves the file untouched, if `change` returns the same text.
 */
export async function updateDailyNote(
  date: string,
  change: (text: string) => string,
  identity = new AwarenessIdentityContext(),
): Promise<boolean> {
  const file = getDailyNotePath(date);
  return withFileLock(file, identity, async () => {
    const text = await readNote(file);
    const next = change(text);
    if (next === text) return false;
    const projection = cloudMemory.projections.get(DEFAULT_AGENT_NAME);
    if (projection?.writer) await projection.writer.writeDailyNote(date, text, next);
    else if (next === '') await rm(file, { force: true });
    else await writeAwarenessFile(file, next, identity);
    return true;
  });
}

/** Returns the dates that have notes, newest first. */
export async function listDailyNotes(agentName?: string): Promise<string[]> {
  const directory = getDailyNotesDirectory(agentName);
  const names = await readdir(directory).catch(ignoreMissing);
  return (names ?? [])
    .filter((name) => DAILY_MEMORY_PATTERN.test(`memory/${name}`))
    .map((name) => path.basename(name, '.md'))
    .toSorted()
    .toReversed();
}

/** Removes what the tasks have noted from the notes of every day. Returns whether there was anything. */
export async function removeChatBlocks(chatIds: readonly string[]): Promise<boolean> {
  // `forgetInCloudMemory` removes them there, and tries again until it succeeds.
  if (hasCloudMemoryProjection(DEFAULT_AGENT_NAME)) return false;
  let isChanged = false;
  const removed = new Set(chatIds);
  for (const date of await listDailyNotes()) {
    const hasBlocks = parseChatBlocks(await readNote(getDailyNotePath(date))).some(({ chatId }) =>
      removed.has(chatId),
    );
    if (!hasBlocks) continue;
    isChanged = true;
    await updateDailyNote(date, (text) =>
      text
        .replaceAll(blocks, (block, id: string) => (removed.has(chatIdOf(id)) ? '' : block))
        .replaceAll(/\n{3,}/g, '\n\n')
        .trimStart(),
    );
  }
  return isChanged;
}

export async function readDailyNote(date: string): Promise<string> {
  return readNote(getDailyNotePath(date));
}

/** Returns the conversation's block of that day, or null. */
export async function readConversationNote(
  date: string,
  chatId: string,
  subChatId: string,
): Promise<string | null> {
  const id = getDailyNoteId(chatId, subChatId);
  return parseChatBlocks(await readDailyNote(date)).find((block) => block.id === id)?.text ?? null;
}

function chatIdOf(blockId: string): string {
  return blockId.split('.', 1)[0]!;
}

async function readNote(file: string): Promise<string> {
  return (await readEditedTextFile(file)) ?? '';
}

function ignoreMissing(error: unknown): undefined {
  if (errorCode(error) !== 'ENOENT') throw error;
}
