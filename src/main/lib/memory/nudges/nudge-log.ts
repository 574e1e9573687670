import { and, count, desc, eq, gte, inArray, ne, type SQL, sql } from 'drizzle-orm';
import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { cutText } from '#shared/cut-text.ts';
import { errorMessage } from '#shared/errors.ts';
import { nudgeLogs } from '../schema.ts';

export type NudgeLog = typeof nudgeLogs.$inferSelect;

/** One activity: something remembered, a review, or a reflection. */
export type NudgeLogEntry = Pick<
  NudgeLog,
  | 'type'
  | 'reviewType'
  | 'title'
  | 'preview'
  | 'awarenessTarget'
  | 'subChatId'
  | 'reviewId'
  | 'durationMs'
  | 'isError'
  | 'errorMessage'
>;

/** Reviews and reflections that found nothing to do. */
const inactiveTypes = ['nothing_to_save', 'reflection_memory_no_change'];
const savedType = 'memory_saved';
const maxPreviewLength = 200;

const log = createCategoryLogger('NudgeLog');

/** Adds the activities to the journal. A failure is logged, so that it never fails what is being recorded. */
export function insertNudgeLogs(entries: readonly NudgeLogEntry[]): void {
  if (entries.length === 0) return;
  try {
    const identityKey = getChatIdentityScope()?.identityKey ?? null;
    const rows = entries.map((entry) => ({ ...entry, identityKey }));
    getDatabase().insert(nudgeLogs).values(rows).run();
    log.info('Nudge logs inserted', {
      count: entries.length,
      reviewId: entries[0]?.reviewId?.slice(0, 8),
      types: entries.map(({ type }) => type),
    });
  } catch (error) {
    const details = { error: errorMessage(error), count: entries.length };
    log.error('Failed to insert nudge logs', details);
  }
}

/** Records that the agent has changed its memory. Throws if the conversation belongs to another identity. */
export function insertMemorySavedLog(
  entry: Pick<NudgeLog, 'title' | 'preview' | 'awarenessTarget' | 'subChatId' | 'reviewId'>,
): void {
  const scope = getChatIdentityScope();
  if (entry.subChatId) assertSubChatIdentityAccess(entry.subChatId, scope);
  const row = { ...entry, identityKey: scope?.identityKey ?? null };
  getDatabase()
    .insert(nudgeLogs)
    .values({ ...row, type: savedType, reviewType: 'agent' })
    .run();
}

/** Returns how the journal quotes a text, or null if there is nothing to quote. */
export function toPreview(text: string): string | null {
  return cutText(text.trim(), maxPreviewLength) || null;
}

/** Deletes the rows that quote these texts. */
export function deleteNudgeLogsOf(texts: readonly string[]): void {
  const previews = texts.flatMap((text) => toPreview(text) ?? []);
  getDatabase()
    .delete(nudgeLogs)
    .where(and(ownLogs(), inArray(nudgeLogs.preview, previews)))
    .run();
}

/** Deletes the rows that quote the daily notes of these conversations. */
export function deleteDailyNudgeLogs(subChatIds: readonly string[]): void {
  const isDaily = eq(nudgeLogs.awarenessTarget, 'daily');
  getDatabase()
    .delete(nudgeLogs)
    .where(and(ownLogs(), isDaily, inArray(nudgeLogs.subChatId, [...subChatIds])))
    .run();
}

/** Deletes the identity's journal, which quotes what was remembered. */
export function clearNudgeLogs(): void {
  getDatabase().delete(nudgeLogs).where(ownLogs()).run();
}

/** Returns a page of the identity's journal, newest first, and the number of all its entries. */
export function getNudgeLogs({ limit = 10, offset = 0, excludeInactive = true } = {}): {
  logs: NudgeLog[];
  total: number;
} {
  const condition = and(ownLogs(), excludeInactive ? buildNudgeTypeFilter() : undefined);
  const logs = getDatabase()
    .select()
    .from(nudgeLogs)
    .where(condition)
    .orderBy(desc(nudgeLogs.createdAt), sql`rowid DESC`)
    .limit(limit)
    .offset(offset)
    .all();
  return { logs, total: countLogs(condition) };
}

/** Returns how often something was remembered, reviewed and tidied, and how often that failed. */
export function getNudgeStats(): {
  saved: number;
  reflections: number;
  reviews: number;
  errors: number;
} {
  const reflection = eq(nudgeLogs.reviewType, 'reflection');
  const review = and(ne(nudgeLogs.reviewType, 'reflection'), ne(nudgeLogs.reviewType, 'agent'));
  return {
    saved: countLogs(and(ownLogs(), eq(nudgeLogs.type, savedType))),
    reflections: countLogs(and(ownLogs(), reflection)),
    reviews: countLogs(and(ownLogs(), review)),
    errors: countLogs(and(ownLogs(), eq(nudgeLogs.isError, true))),
  };
}

/** Returns how many changes were remembered on each of the last `days` days, oldest first. */
export function getMemoryChart(days = 30, now = new Date()): { date: string; saved: number }[] {
  const dates = Array.from(
    { length: days },
    (_, index) => new Date(now.getFullYear(), now.getMonth(), now.getDate() - days + 1 + index),
  );
  const counts = new Map(dates.map((date) => [date.toDateString(), 0]));
  const rows = getDatabase()
    .select({ createdAt: nudgeLogs.createdAt })
    .from(nudgeLogs)
    .where(and(ownLogs(), eq(nudgeLogs.type, savedType), gte(nudgeLogs.createdAt, dates[0] ?? now)))
    .all();
  for (const { createdAt } of rows) {
    const day = createdAt.toDateString();
    counts.set(day, (counts.get(day) ?? 0) + 1);
  }
  return dates.map((date) => ({
    date: date.toLocaleDateString('sv'),
    saved: counts.get(date.toDateString()) ?? 0,
  }));
}

function buildNudgeTypeFilter(): SQL | undefined {
  return and(...inactiveTypes.map((type) => ne(nudgeLogs.type, type)));
}

function ownLogs(): SQL | undefined {
  const scope = getChatIdentityScope();
  return scope ? eq(nudgeLogs.identityKey, scope.identityKey) : undefined;
}

function countLogs(condition: SQL | undefined): number {
  return (
    getDatabase().select({ total: count() }).from(nudgeLogs).where(condition).get()?.total ?? 0
  );
}
