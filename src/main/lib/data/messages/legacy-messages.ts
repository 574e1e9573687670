import { setTimeout } from 'node:timers/promises';
import { and, desc, eq, isNull, type Placeholder, sql } from 'drizzle-orm';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { subChats } from '../chats/schema.ts';
import { type AppDatabase, getDatabase, withDatabase, writeTransaction } from '../db/database.ts';
import { runMetadataWrite } from '../db/metadata-write.ts';
import { checkSubChatIdentityAccess } from '../ownership.ts';
import {
  type LegacySubChat,
  legacyMessageToInsert,
  parseLegacyMessages,
} from './legacy-conversation.ts';
import { repairOneLegacySubChat } from './legacy-repair.ts';
import { messages } from './schema.ts';
import { bumpMessageWriteVersion } from './write-versions.ts';

const defaultLog = createCategoryLogger('LegacyMessages');

/** The pause between two sub-chats, in which other connections can take the write lock. */
const pauseMs = 40;

/** Longer than "[]". Measuring the length in bytes does not read the text. */
const hasLegacyText = sql`octet_length(${subChats.messages}) > 2`;
const isPending = and(hasLegacyText, isNull(subChats.messagesMigratedAt));

/** Sub-chats whose legacy text is unusable, so that it is not parsed again for each history page. */
const unusable = new Set<string>();

interface BackfillOptions {
  log?: CategoryLogger;
  /** Called after the rows of a sub-chat have changed. */
  onMigrated?: (subChatId: string) => void;
}

/** Returns whether a sub-chat is still to be migrated. */
export function hasPendingSubChats(): boolean {
  const query = getDatabase().select({ id: subChats.id }).from(subChats).where(isPending).limit(1);
  return query.all().length > 0;
}

/** Migrates every pending sub-chat, newest first. A sub-chat that fails is logged and skipped. */
export async function backfillMessagesFromSubChats(
  database = getDatabase(),
  { log = defaultLog, onMigrated }: BackfillOptions = {},
): Promise<void> {
  const pending = database
    .select({ id: subChats.id })
    .from(subChats)
    .where(isPending)
    .orderBy(desc(subChats.updatedAt))
    .all();
  const totals = { migratedSubChats: 0, migratedMessages: 0 };
  for (const { id: subChatId } of pending) {
    try {
      const changedRows = migrateOrRepair(subChatId, database, log);
      if (changedRows === 0) continue;
      totals.migratedSubChats += 1;
      totals.migratedMessages += changedRows;
      onMigrated?.(subChatId);
    } catch (error) {
      log.error('Failed to migrate a legacy conversation', { subChatId, error });
    }
    await setTimeout(pauseMs);
  }
  if (totals.migratedSubChats > 0) log.info('Legacy messages backfill completed', totals);
}

/** Migrates one sub-chat before the backfill reaches it. Returns whether its rows changed. */
export function migrateSubChatOnDemand(subChatId: string, database = getDatabase()): boolean {
  const exists = withDatabase(database, () => checkSubChatIdentityAccess(subChatId));
  return exists && migrateOrRepair(subChatId, database, defaultLog) > 0;
}

/**
 * Copies the legacy array into message rows, unless the sub-chat has rows or was migrated before. Returns the
 * number of rows. The array itself is kept, because the conversion may not understand all of it.
 */
export function migrateOneSubChat(
  subChat: LegacySubChat,
  database = getDatabase(),
  log = defaultLog,
): number {
  if (hasMessageRows(subChat.id, database)) return 0;
  const rows = parseLegacyMessages(subChat, log, 'backfill').map((message) =>
    legacyMessageToInsert({ ...message }, subChat.chatId, subChat.id, message.sequence),
  );
  if (rows.length === 0) return 0;
  // One prepared statement keeps the write lock short; the main thread may be waiting for it.
  const insert = database
    .insert(messages)
    .values(placeholdersFor(rows[0]!))
    .onConflictDoNothing()
    .prepare();
  return writeTransaction(() => {
    // Another connection may have written while the array was parsed.
    if (hasMessageRows(subChat.id, database) || !markMigrated(subChat.id, database)) return 0;
    for (const row of rows) insert.run(row);
    bumpMessageWriteVersion(subChat.id);
    return rows.length;
  }, database);
}

/** Returns the number of rows that were added or removed. */
function migrateOrRepair(subChatId: string, database: AppDatabase, log: CategoryLogger): number {
  if (unusable.has(subChatId)) return 0;
  const { id, chatId, createdAt } = subChats;
  const subChat = database
    .select({ id, chatId, createdAt, messages: subChats.messages })
    .from(subChats)
    .where(and(eq(id, subChatId), isPending))
    .get();
  if (!subChat) return 0;
  const migrated = migrateOneSubChat(subChat, database, log);
  if (migrated > 0) return migrated;
  if (!hasMessageRows(subChatId, database)) {
    unusable.add(subChatId);
    return 0;
  }
  return writeTransaction(() => {
    if (!markMigrated(subChatId, database)) return 0;
    const result = repairOneLegacySubChat(subChat, { subChatId }, database, log);
    return result ? result.insertedCount + result.removedCount : 0;
  }, database);
}

function placeholdersFor<Row extends object>(row: Row): Record<keyof Row, Placeholder> {
  const entries = Object.keys(row).map((key) => [key, sql.placeholder(key)]);
  return Object.fromEntries(entries) as Record<keyof Row, Placeholder>;
}

function hasMessageRows(subChatId: string, database: AppDatabase): boolean {
  const rows = database.select({ rowId: messages.rowId }).from(messages);
  return rows.where(eq(messages.subChatId, subChatId)).limit(1).get() !== undefined;
}

/** Returns false if the sub-chat is gone or was marked before. */
function markMigrated(subChatId: string, database: AppDatabase): boolean {
  const statement = database
    .update(subChats)
    .set({ messagesMigratedAt: new Date() })
    .where(and(eq(subChats.id, subChatId), isNull(subChats.messagesMigratedAt)));
  return runMetadataWrite(database, 'subChats', statement).changes > 0;
}
