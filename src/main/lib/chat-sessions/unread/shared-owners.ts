import { type AppDatabase, getDatabase } from '#main/lib/data/db/database.ts';

/** An account that has used the data that identities once shared. */
export interface SharedChatOwner {
  userId: string;
  orgId: string | null;
}

/** The tables of the sync service. Either may be missing; the second is that of older versions. */
const registrationTables = ['desktop_metadata_v2_sync_bootstrap', 'cloud_sync_bootstrap'];

/** Returns the accounts that have synchronised shared tasks of the namespace. */
export function listRegisteredSharedChatOwners(
  namespace: string,
  { $client }: AppDatabase = getDatabase(),
): SharedChatOwner[] {
  const findTable = $client.prepare(
    "SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?",
  );
  const queries = registrationTables
    .filter((table) => findTable.get(table) !== undefined)
    .map(
      (table) => `SELECT user_id AS userId, org_id AS orgId FROM ${table}
        WHERE isolated = 0 AND namespace = $namespace`,
    );
  if (queries.length === 0) return [];
  return $client.prepare(queries.join(' UNION ')).all({ namespace }) as SharedChatOwner[];
}
