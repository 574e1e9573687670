import { readTextFile } from '../store/text-file.ts';
import { getDailyNotePath, getTodayDate, parseChatBlocks } from '../tools/daily-notes.ts';
import { truncateChatBlock } from './byte-limits.ts';

const recentDays = 2;
const byteLimit = 6000;

/** Returns the names of the daily notes that sessions are given: today's and yesterday's. */
export function listRecentDailyNames(now = new Date()): string[] {
  return listRecentDates(now).map((date) => `memory/${date}.md`);
}

/** Returns what the user's tasks have noted recently, or "". Long notes are shortened, and the oldest left out. */
export function buildRecentDailyReminder(agentName?: string): string {
  const blocks = listRecentDates(new Date()).flatMap((date) => {
    const text = readTextFile(getDailyNotePath(date, agentName)) ?? '';
    return parseChatBlocks(text).map((block) => ({ date, block }));
  });
  const share = Math.floor(byteLimit / Math.max(1, blocks.length));
  const texts: string[] = [];
  let remaining = byteLimit;
  for (const { date, block } of blocks.toReversed()) {
    const isLong = Buffer.byteLength(block.text) > share;
    const text = `[${date}] ${isLong ? truncateChatBlock(block, share) : block.text}`;
    remaining -= Buffer.byteLength(text);
    if (remaining < 0) break;
    texts.unshift(text);
  }
  if (texts.length === 0) return '';
  const heading = 'RECENT DAILY NOTES (from other tasks of the last two days; background only)';
  return [heading, ...texts].join('\n\n');
}

/** Returns the dates, oldest first. */
function listRecentDates(now: Date): string[] {
  return Array.from({ length: recentDays }, (_, index) =>
    getTodayDate(
      new Date(now.getFullYear(), now.getMonth(), now.getDate() - recentDays + 1 + index),
    ),
  );
}
