import { readdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import { cutText } from '#shared/cut-text.ts';
import { errorCode } from '#shared/errors.ts';
import { DAILY_MEMORY_PATTERN } from '#shared/memory/memory-files.ts';
import { cloudMemory, hasCloudMemoryProjection } from '../cloud-memory.ts';
import { DEFAULT_AGENT_NAME, getLocalMemoryDirectory } from '../store/awareness-paths.ts';
import { writeAwarenessFile } from '../store/awareness-writer.ts';
import { withFileLock } from '../store/file-lock.ts';
import { AwarenessIdentityContext } from '../store/identity-context.ts';

/** What one task has noted on a day. */
export interface ChatBlock {
  chatId: string;
  /** The whole block with its two anchor lines. */
  text: string;
}

const anchor = /<!--\s*\/?\s*memory-chat:/i;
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

/** Returns whether the text would end its own block or begin another task's. */
export function containsChatAnchor(text: string): boolean {
  return anchor.test(text);
}

export function buildChatBlock(chatId: string, title: string, content: string): string {
  if (!/^[^\s<>]+$/.test(chatId)) throw new Error('Daily memory belongs to a task');
  const text = title
    .replaceAll(/<!--|-->/g, ' ')
    .replaceAll(/\p{C}|\s+/gu, ' ')
    .replaceAll(/ {2,}/g, ' ')
    .trim();
  return [
    `<!-- memory-chat:${chatId} -->`,
    `## Session: ${cutText(text, maxTitleLength)}`,
    content,
    `<!-- /memory-chat:${chatId} -->`,
  ].join('\n');
}

export function parseChatBlocks(text: string): ChatBlock[] {
  return Array.from(text.matchAll(blocks), ([block, chatId = '']) => ({ chatId, text: block }));
}

/** Puts the block in the place of the task's earlier one, or at the end. */
export function replaceOrAppend(text: string, chatId: string, block: string): string {
  const existing = parseChatBlocks(text).find((each) => each.chatId === chatId);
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
        .replaceAll(blocks, (block, chatId: string) => (removed.has(chatId) ? '' : block))
        .replaceAll(/\n{3,}/g, '\n\n')
        .trimStart(),
    );
  }
  return isChanged;
}

export async function readDailyNote(date: string): Promise<string> {
  return readNote(getDailyNotePath(date));
}

async function readNote(file: string): Promise<string> {
  return (await readFile(file, 'utf8').catch(ignoreMissing)) ?? '';
}

function ignoreMissing(error: unknown): undefined {
  if (errorCode(error) !== 'ENOENT') throw error;
}
