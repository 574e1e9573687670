import { integer, primaryKey, sqliteTable, text } from 'drizzle-orm/sqlite-core';

// All times in these tables are milliseconds since the epoch.

/** The old installations that data was claimed from. */
export const legacyMigrationSources = sqliteTable('legacy_migration_sources', {
  sourceId: text('source_id').primaryKey(),
  backupManifestHash: text('backup_manifest_hash').notNull(),
  discoveredAt: integer('discovered_at').notNull(),
});

export const identityClaimJobs = sqliteTable('identity_claim_jobs', {
  jobId: text('job_id').primaryKey(),
  sourceId: text('source_id').notNull(),
  /** Null while nobody has claimed the data. */
  claimantIdentityKey: text('claimant_identity_key'),
  claimTrigger: text('claim_trigger', {
    enum: [
      'awaiting_login',
      'invalid_upgrade_identity',
      'upgrade_authenticated',
      'first_login',
      'selective_confirmed',
    ],
  }).notNull(),
  /** 3 if the user chose who receives what. Otherwise one identity receives everything. */
  planVersion: integer('plan_version').notNull(),
  state: text('state', {
    enum: [
      'unclaimed',
      'claimed',
      'preparing',
      'ready_to_publish',
      'paused',
      'needs_attention',
      'published',
    ],
  }).notNull(),
  createdAt: integer('created_at').notNull(),
  /** Null for jobs of plan version 3, which are attempted once. */
  attemptId: text('attempt_id'),
  manifestHash: text('manifest_hash'),
});

/** Everything that a job writes, with the digest that it must have afterwards. */
export const identityClaimItems = sqliteTable(
  'identity_claim_items',
  {
    jobId: text('job_id').notNull(),
    component: text('component').notNull(),
    sourceKey: text('source_key').notNull(),
    targetDigest: text('target_digest').notNull(),
    state: text('state', { enum: ['pending', 'verified'] }).notNull(),
  },
  (table) => [primaryKey({ columns: [table.jobId, table.component, table.sourceKey] })],
);

export const identityClaimComponents = sqliteTable(
  'identity_claim_components',
  {
    jobId: text('job_id').notNull(),
    component: text('component').notNull(),
    state: text('state', { enum: ['pending', 'ready'] }).notNull(),
  },
  (table) => [primaryKey({ columns: [table.jobId, table.component] })],
);

/** Copied files and folders that are still to be renamed to their target, or removed with their job. */
export const identityClaimMoves = sqliteTable('identity_claim_moves', {
  staged: text('staged').primaryKey(),
  target: text('target').notNull(),
  jobId: text('job_id').notNull(),
});
