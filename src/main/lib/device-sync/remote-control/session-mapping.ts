import { randomUUID } from 'node:crypto';
import { and, eq, isNull, lte, ne, or, sql } from 'drizzle-orm';
import { getDatabase, writeTransaction } from '#main/lib/data/db/database.ts';
import { remoteControlSessions as table } from './schema.ts';

type Mapping = typeof table.$inferSelect;

const importLockMs = 5 * 60_000;

const byRemoteSession = (remoteSessionId: string) => eq(table.remoteSessionId, remoteSessionId);

/**
 * Remembers the remote session of a conversation. What is known of its import stays, unless it is another session, which
 * has no messages yet.
 */
export function putRcMapping(
  remoteSessionId: string,
  mapping: Pick<Mapping, 'subChatId' | 'chatId' | 'cwd' | 'lastBrokerEventSeq'>,
): void {
  if (remoteSessionId === '') return;
  const { subChatId, ...rest } = mapping;
  const set = { ...rest, remoteSessionId, updatedAt: new Date() };
  writeTransaction(() => {
    const isFormer = and(
      eq(table.subChatId, subChatId),
      ne(table.remoteSessionId, remoteSessionId),
    );
    getDatabase().delete(table).where(isFormer).run();
    getDatabase()
      .insert(table)
      .values({ ...mapping, ...set })
      .onConflictDoUpdate({ target: table.subChatId, set })
      .run();
  });
}

export function findRcMapping(remoteSessionId: string): Mapping | undefined {
  return getDatabase().select().from(table).where(byRemoteSession(remoteSessionId)).get();
}

export type CatchupWatermark = Pick<
  Mapping,
  | 'lastSyncedSeq'
  | 'lastPublishedMsgId'
  | 'importId'
  | 'importMode'
  | 'importStatus'
  | 'importLockExpiresAt'
>;

/** Returns how far the messages of the conversation have been copied to its remote session. */
export function getRcCatchupWatermark(remoteSessionId: string): CatchupWatermark | undefined {
  const mapping = findRcMapping(remoteSessionId);
  if (!mapping) return undefined;
  const { lastSyncedSeq, lastPublishedMsgId } = mapping;
  const { importId, importMode, importStatus, importLockExpiresAt } = mapping;
  const position = { lastSyncedSeq, lastPublishedMsgId };
  return { ...position, importId, importMode, importStatus, importLockExpiresAt };
}

/** Returns the id of a new import, or undefined while another one is running. */
export function startRcImport(remoteSessionId: string): string | undefined {
  const now = new Date();
  const importId = randomUUID();
  const isFree = or(
    isNull(table.importLockExpiresAt),
    isNull(table.importId),
    lte(table.importLockExpiresAt, now),
  );
  const { changes } = getDatabase()
    .update(table)
    .set({
      importId,
      importMode: sql`iif(${table.lastSyncedSeq} < 0, 'full', 'delta')`,
      importStatus: 'running',
      importError: null,
      importLockExpiresAt: new Date(now.getTime() + importLockMs),
      updatedAt: now,
    })
    .where(and(byRemoteSession(remoteSessionId), isFree))
    .run();
  return changes > 0 ? importId : undefined;
}

export function markRcImportFailed(
  remoteSessionId: string,
  { importId, error }: { importId: string; error: string },
): void {
  getDatabase()
    .update(table)
    .set({
      importId: null,
      importStatus: 'failed',
      importError: error,
      importLockExpiresAt: null,
      updatedAt: new Date(),
    })
    .where(and(byRemoteSession(remoteSessionId), eq(table.importId, importId)))
    .run();
}

interface ImportedRange {
  lastSyncedSeq: number;
  lastPublishedMsgId?: string | null;
  /** The last event of the remote session that this computer has handled, or 0. */
  brokerEventSeq: number;
}

/** Stores how far the remote session has the messages of the conversation. */
export function markRcImportCommitted(
  remoteSessionId: string,
  { lastSyncedSeq, lastPublishedMsgId, brokerEventSeq }: ImportedRange,
): void {
  getDatabase()
    .update(table)
    .set({
      lastSyncedSeq,
      ...(lastPublishedMsgId && { lastPublishedMsgId }),
      importId: null,
      importStatus: 'committed',
      importError: null,
      importLockExpiresAt: null,
      updatedAt: new Date(),
      ...(brokerEventSeq > 0 && { lastBrokerEventSeq: atLeast(brokerEventSeq) }),
    })
    .where(byRemoteSession(remoteSessionId))
    .run();
}

/** Remembers an event of the remote session as handled, so that it is not read again. */
export function noteRcBrokerEvent(remoteSessionId: string, brokerEventSeq: number): void {
  getDatabase()
    .update(table)
    .set({ lastBrokerEventSeq: atLeast(brokerEventSeq) })
    .where(byRemoteSession(remoteSessionId))
    .run();
}

const atLeast = (sequence: number) =>
  sql<number>`max(coalesce(${table.lastBrokerEventSeq}, 0), ${sequence})`;

export function getRcRemoteSessionIdBySubChatId(subChatId: string): string | undefined {
  const columns = { remoteSessionId: table.remoteSessionId };
  const row = getDatabase().select(columns).from(table).where(eq(table.subChatId, subChatId)).get();
  return row?.remoteSessionId;
}

/** Returns the conversations that have a remote session. */
export function listRcSubChatIds(): Set<string> {
  const rows = getDatabase().select({ id: table.subChatId }).from(table).all();
  return new Set(rows.map(({ id }) => id));
}
