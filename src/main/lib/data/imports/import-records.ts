import { and, eq, inArray, ne, or, type SQL } from 'drizzle-orm';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { CodedError } from '#shared/errors.ts';
import { getDatabase } from '../db/database.ts';
import { dataImportRecords } from './schema.ts';

type Row = typeof dataImportRecords.$inferSelect;

const entryColumns = [
  dataImportRecords.sourceInstance,
  dataImportRecords.capability,
  dataImportRecords.entityType,
  dataImportRecords.sourceId,
];

/** Names what was imported by its id in the source. */
export type DataImportEntry = Pick<
  Row,
  'sourceInstance' | 'capability' | 'entityType' | 'sourceId'
>;

/** `sourceInstance` is the caller's own, not the stored form. */
export type DataImportRecord = Omit<Row, 'id'>;

const RECORD_LOOKUP_BATCH_SIZE = 500;
/** Marks sources that were imported into an identity, as opposed to the shared data of older versions. */
const scopedPrefix = 'identity-import:';
/** Names the workspace whose memory was imported last, which is one record for each source. */
const LATEST_WORKSPACE_MEMORY = {
  capability: 'memory',
  entityType: 'workspace_memory',
  sourceId: 'latest',
} as const;

/** The only writer of the import records. Each identity has its own. */
export class DataImportRecordRepository {
  get(entry: DataImportEntry): DataImportRecord | undefined {
    const row = getDatabase().select().from(dataImportRecords).where(identityWhere(entry)).get();
    return row && toRecord(row, entry.sourceInstance);
  }

  /** Plans an import, or returns the plan that exists. Throws if that has another target. */
  plan(entry: DataImportEntry, targetId: string): DataImportRecord {
    const { capability, entityType, sourceId } = entry;
    assertStableValue(targetId, 'target');
    getDatabase()
      .insert(dataImportRecords)
      .values({
        sourceInstance: scopedSource(entry.sourceInstance),
        capability,
        entityType,
        sourceId,
        targetId,
        state: 'planned',
        createdAt: new Date(),
      })
      .onConflictDoNothing({ target: entryColumns })
      .run();
    const record = this.get(entry);
    if (!record) throw new Error('Data import record was not created');
    if (record.targetId !== targetId) {
      throw new Error('Data import target does not match the existing plan');
    }
    return record;
  }

  /** Marks the planned import as done. Call it in the transaction that writes what was imported. */
  commit(entry: DataImportEntry): void {
    commitWhere(and(identityWhere(entry), eq(dataImportRecords.state, 'planned')));
  }

  /**
   * Returns a step that leads the record to the entity that an earlier import wrote. Call it in a transaction. It throws
   * `IMPORT_MAPPING_CONFLICT` if the record has changed or the entity belongs to another one.
   */
  prepareRebind(
    entry: DataImportEntry,
    { targetId, state }: Pick<DataImportRecord, 'targetId' | 'state'>,
  ): (newTargetId: string) => void {
    return (newTargetId) => {
      assertStableValue(newTargetId, 'target');
      if (isTargetClaimedByOther(entry, newTargetId)) {
        throw mappingConflict('Scheduled task recovery target is already claimed');
      }
      const isWanted = and(
        identityWhere(entry),
        eq(dataImportRecords.targetId, targetId),
        eq(dataImportRecords.state, state),
      );
      if (!commitWhere(isWanted, newTargetId)) {
        throw mappingConflict('Data import mapping changed before recovery');
      }
    };
  }

  remove(entry: DataImportEntry): void {
    getDatabase().delete(dataImportRecords).where(identityWhere(entry)).run();
  }

  /** Returns whether anything of the source was imported or planned. */
  hasRecords(sourceInstance: string, capability: DataImportEntry['capability']): boolean {
    const ofSource = sourceWhere(sourceInstance, capability);
    return getDatabase().select().from(dataImportRecords).where(ofSource).get() !== undefined;
  }

  /** Returns what was imported of one kind. */
  listCommitted(
    sourceInstance: string,
    capability: DataImportEntry['capability'],
    entityType: string,
  ): DataImportRecord[] {
    const isCommitted = eq(dataImportRecords.state, 'committed');
    const isWanted = and(isCommitted, eq(dataImportRecords.entityType, entityType));
    return getDatabase()
      .select()
      .from(dataImportRecords)
      .where(and(sourceWhere(sourceInstance, capability), isWanted))
      .all()
      .map((row) => toRecord(row, sourceInstance));
  }

  /** Returns the workspace of the source whose memory was imported last. */
  getLatestWorkspaceMemory(sourceInstance: string): string | undefined {
    return this.get({ ...LATEST_WORKSPACE_MEMORY, sourceInstance })?.targetId;
  }

  setLatestWorkspaceMemory(sourceInstance: string, workspaceId: string): void {
    assertStableValue(workspaceId, 'target');
    const now = new Date();
    const latest = { targetId: workspaceId, state: 'committed', importedAt: now } as const;
    getDatabase()
      .insert(dataImportRecords)
      .values({
        ...LATEST_WORKSPACE_MEMORY,
        ...latest,
        sourceInstance: scopedSource(sourceInstance),
        createdAt: now,
      })
      .onConflictDoUpdate({ target: entryColumns, set: latest })
      .run();
  }

  /** Returns the records that exist among the named entities of one source. */
  findBySourceIdentities(
    sourceInstance: string,
    capability: DataImportEntry['capability'],
    entries: readonly Pick<DataImportEntry, 'entityType' | 'sourceId'>[],
  ): DataImportRecord[] {
    const ofSource = sourceWhere(sourceInstance, capability);
    const idsByType = new Map<string, Set<string>>();
    for (const { entityType, sourceId } of entries) {
      assertStableValue(entityType, 'entity type');
      assertStableValue(sourceId, 'source id');
      idsByType.set(entityType, (idsByType.get(entityType) ?? new Set()).add(sourceId));
    }
    return Array.from(idsByType).flatMap(([entityType, ids]) => {
      const all = Array.from(ids);
      const slices = Array.from(
        { length: Math.ceil(all.length / RECORD_LOOKUP_BATCH_SIZE) },
        (_, index) =>
          all.slice(index * RECORD_LOOKUP_BATCH_SIZE, (index + 1) * RECORD_LOOKUP_BATCH_SIZE),
      );
      return slices.flatMap((slice) =>
        getDatabase()
          .select()
          .from(dataImportRecords)
          .where(
            and(
              ofSource,
              eq(dataImportRecords.entityType, entityType),
              inArray(dataImportRecords.sourceId, slice),
            ),
          )
          .all()
          .map((row) => toRecord(row, sourceInstance)),
      );
    });
  }
}

/** Returns whether there was such a record. */
function commitWhere(condition: SQL | undefined, targetId?: string): boolean {
  const changes = { state: 'committed', importedAt: new Date(), targetId } as const;
  return getDatabase().update(dataImportRecords).set(changes).where(condition).run().changes > 0;
}

function mappingConflict(message: string): CodedError {
  return new CodedError('IMPORT_MAPPING_CONFLICT', { message });
}

function isTargetClaimedByOther(entry: DataImportEntry, targetId: string): boolean {
  const { sourceInstance, capability, entityType, sourceId } = entry;
  const isOther = or(
    ne(dataImportRecords.sourceInstance, scopedSource(sourceInstance)),
    ne(dataImportRecords.sourceId, sourceId),
  );
  const claim = getDatabase()
    .select({ id: dataImportRecords.id })
    .from(dataImportRecords)
    .where(
      and(
        eq(dataImportRecords.capability, capability),
        eq(dataImportRecords.entityType, entityType),
        eq(dataImportRecords.targetId, targetId),
        isOther,
      ),
    );
  return claim.get() !== undefined;
}

function sourceWhere(sourceInstance: string, capability: DataImportEntry['capability']) {
  return and(
    eq(dataImportRecords.sourceInstance, scopedSource(sourceInstance)),
    eq(dataImportRecords.capability, capability),
  );
}

function identityWhere({ sourceInstance, capability, entityType, sourceId }: DataImportEntry) {
  assertStableValue(entityType, 'entity type');
  assertStableValue(sourceId, 'source id');
  return and(
    sourceWhere(sourceInstance, capability),
    eq(dataImportRecords.entityType, entityType),
    eq(dataImportRecords.sourceId, sourceId),
  );
}

function scopedSource(sourceInstance: string): string {
  assertStableValue(sourceInstance, 'source instance');
  return scopeSource(sourceInstance, requireChatIdentityScope().identityKey);
}

/** Returns the form in which an identity's records name a source. */
export function scopeSource(sourceInstance: string, identityKey: string): string {
  return scopedPrefix + sha256Hex(JSON.stringify([identityKey, sourceInstance]));
}

export function isScopedSource(storedSource: string): boolean {
  return storedSource.startsWith(scopedPrefix);
}

function assertStableValue(value: string, label: string): void {
  if (value.trim() === '' || value.includes('\0')) {
    throw new Error(`Data import ${label} is invalid`);
  }
}

function toRecord({ id: _id, ...row }: Row, sourceInstance: string): DataImportRecord {
  return { ...row, sourceInstance };
}
