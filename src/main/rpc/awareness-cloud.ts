import { getCloudMemoryMigrations } from '#main/lib/memory/cloud/start.ts';
import { identityProcedure } from './trpc.ts';

/** The procedures about memory in the cloud, which are part of the router `awareness`. */
export const awarenessCloudProcedures = {
  getCloudMemoryStatus: identityProcedure.query(() => getCloudMemoryMigrations().describe()),
  /** Returns whether the memory would have to move before the user can switch it on. */
  isMemoryMigrationConsentPending: identityProcedure.query(() =>
    getCloudMemoryMigrations().isCloudMemoryMigrationConsentPending(),
  ),
  /** Asks for consent first. Returns false if the user wants to decide later. */
  startMemoryMigration: identityProcedure.mutation(() => getCloudMemoryMigrations().start()),
  /** Takes over what the cloud has instead of this device's memory, which stays in an archive. */
  useCloudMemory: identityProcedure.mutation(() => getCloudMemoryMigrations().useCloud()),
  skipMemoryMigration: identityProcedure.mutation(() => getCloudMemoryMigrations().skip()),
  syncCloudMemory: identityProcedure.mutation(() => getCloudMemoryMigrations().syncNow()),
};
