import { and, eq } from 'drizzle-orm';
import { getDatabase, writeTransaction } from '#main/lib/data/db/database.ts';
import { managedResources } from '../schema.ts';
import { type ManagedResourceType, managedResourceTypes } from './manifest.ts';

type Row = typeof managedResources.$inferSelect;

/** A resource that the organisation has installed for one identity. */
export interface ManagedRecord extends Omit<Row, 'identityKey' | 'resourceType'> {
  resourceType: ManagedResourceType;
}

/** Remembers what an organisation has installed. The records of each identity are kept apart. */
export class ManagedRegistry {
  list(identityKey: string): ManagedRecord[] {
    const rows = getDatabase()
      .select()
      .from(managedResources)
      .where(eq(managedResources.identityKey, identityKey))
      .all();
    return rows.flatMap(({ identityKey: _identityKey, resourceType: type, ...row }) => {
      const resourceType = managedResourceTypes.find((known) => known === type);
      return resourceType ? [{ ...row, resourceType }] : [];
    });
  }

  save(identityKey: string, record: ManagedRecord): void {
    const row = { ...record, identityKey };
    const { identityKey: owner, resourceType, resourceId } = managedResources;
    getDatabase()
      .insert(managedResources)
      .values(row)
      .onConflictDoUpdate({ target: [owner, resourceType, resourceId], set: row })
      .run();
  }

  /** Sets the end of the lease for all given records at once. */
  setLease(identityKey: string, records: readonly ManagedRecord[], leaseExpiresAt: number): void {
    writeTransaction(() => {
      for (const record of records) {
        getDatabase()
          .update(managedResources)
          .set({ leaseExpiresAt })
          .where(matches(identityKey, record))
          .run();
      }
    });
  }

  remove(identityKey: string, record: Pick<ManagedRecord, 'resourceType' | 'resourceId'>): void {
    getDatabase().delete(managedResources).where(matches(identityKey, record)).run();
  }
}

function matches(
  identityKey: string,
  { resourceType, resourceId }: Pick<ManagedRecord, 'resourceType' | 'resourceId'>,
) {
  return and(
    eq(managedResources.identityKey, identityKey),
    eq(managedResources.resourceType, resourceType),
    eq(managedResources.resourceId, resourceId),
  );
}
