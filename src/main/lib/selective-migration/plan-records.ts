import * as z from 'zod';
import { selectiveJobIdSchema } from '#shared/selective-job-id.ts';
import {
  claimDigestSchema,
  claimIdentityKeySchema,
} from '#main/lib/identity-claims/claim-records.ts';

const name = z.string().min(1).max(4096);
const time = z.int().min(0);
const assignments = z.array(z.strictObject({ id: name, identityKey: claimIdentityKeySchema }));

/** The plan that the user confirmed. It assigns each chat and task to an identity. */
export const selectiveMigrationPlanSchema = z.strictObject({
  version: z.literal(2),
  sourceId: z.uuid(),
  snapshotDigest: claimDigestSchema.optional(),
  accountRef: name,
  authorizationId: name.optional(),
  /** The identity that started the migration. */
  claimantIdentityKey: claimIdentityKeySchema,
  /** The identity that keeps all unassigned data when a retry falls back to a single owner. */
  retainedDataIdentityKey: claimIdentityKeySchema.optional(),
  targetDigest: claimDigestSchema,
  targetIdentities: z.array(claimIdentityKeySchema).min(1),
  cutoverAt: time,
  chats: assignments,
  tasks: assignments,
  extensions: assignments.min(1).optional(),
});

export type SelectiveMigrationPlan = z.infer<typeof selectiveMigrationPlanSchema>;

/** Describes the backup of the shared database that was taken before the job changed it. */
export const selectiveDatabaseBackupSchema = z.strictObject({
  version: z.literal(1),
  jobId: selectiveJobIdSchema,
  sourceId: z.uuid(),
  sourceDatabase: z.string().min(1),
  size: z.int().min(1),
  digest: claimDigestSchema,
  createdAt: time,
});

export type SelectiveDatabaseBackup = z.infer<typeof selectiveDatabaseBackupSchema>;
