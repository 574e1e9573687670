import { and, eq, inArray } from 'drizzle-orm';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { getDatabase } from '../db/database.ts';
import { dataImportRecords } from './schema.ts';

type Row = typeof dataImportRecords.$inferSelect;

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

/** The only writer of the import records. Each identity has its own. */
export class DataImportRecordRepository {
  get(entry: DataImportEntry): DataImportRecord | undefined {
    const row = getDatabase().select().from(dataImportRecords).where(identityWhere(entry)).get();
    return row && toRecord(row, entry.sourceInstance);
  }

  /** Plans an import, or returns the plan that exists. Throws if that has another target. */
  plan(entry: DataImportEntry, targetId: string): DataImportRecord {
    assertStableValue(targetId, 'target');
    const { capability, entityType, sourceId } = entry;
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
      .onConflictDoNothing({
        target: [
          dataImportRecords.sourceInstance,
          dataImportRecords.capability,
          dataImportRecords.entityType,
          dataImportRecords.sourceId,
        ],
      })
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
    getDatabase()
      .update(dataImportRecords)
      .set({ state: 'committed', importedAt: new Date() })
      .where(and(identityWhere(entry), eq(dataImportRecords.state, 'planned')))
      .run();
  }

  remove(entry: DataImportEntry): void {
    getDatabase().delete(dataImportRecords).where(identityWhere(entry)).run();
  }

  /** Returns the records that exist among the named entities of one source. */
  findBySourceIdentities(
    sourceInstance: string,
    capability: DataImportEntry['capability'],
    entries: readonly Pick<DataImportEntry, 'entityType' | 'sourceId'>[],
  ): DataImportRecord[] {
    const stored = scopedSource(sourceInstance);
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
              eq(dataImportRecords.sourceInstance, stored),
              eq(dataImportRecords.capability, capability),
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

function identityWhere({ sourceInstance, capability, entityType, sourceId }: DataImportEntry) {
  assertStableValue(entityType, 'entity type');
  assertStableValue(sourceId, 'source id');
  return and(
    eq(dataImportRecords.sourceInstance, scopedSource(sourceInstance)),
    eq(dataImportRecords.capability, capability),
    eq(dataImportRecords.entityType, entityType),
    eq(dataImportRecords.sourceId, sourceId),
  );
}

function scopedSource(sourceInstance: string): string {
  assertStableValue(sourceInstance, 'source instance');
  const { identityKey } = requireChatIdentityScope();
  return scopedPrefix + sha256Hex(JSON.stringify([identityKey, sourceInstance]));
}

function assertStableValue(value: string, label: string): void {
  if (value.trim() === '' || value.includes('\0')) {
    throw new Error(`Data import ${label} is invalid`);
  }
}

function toRecord({ id: _id, ...row }: Row, sourceInstance: string): DataImportRecord {
  return { ...row, sourceInstance };
}
