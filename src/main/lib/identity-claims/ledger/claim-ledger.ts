import { randomUUID } from 'node:crypto';
import type Database from 'better-sqlite3';
import { and, eq, isNull, ne, sql } from 'drizzle-orm';
import type * as z from 'zod';
import { type AppDatabase, writeTransaction } from '#main/lib/data/db/database.ts';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import { selectiveJobIdSchema } from '#shared/selective-job-id.ts';
import {
  type SelectiveMigrationPlan,
  selectiveMigrationPlanSchema,
} from '#main/lib/selective-migration/plan-records.ts';
import {
  claimBootstrapSchema,
  type ClaimComponentName,
  claimDigestSchema,
  claimIdentityKeySchema,
} from '../claim-records.ts';
import type { ClaimItem } from '../components/component.ts';
import {
  identityClaimComponents,
  identityClaimItems,
  identityClaimJobs,
  legacyMigrationSources,
} from './schema.ts';

type Job = typeof identityClaimJobs.$inferSelect;
type BootstrapRecord = z.infer<typeof claimBootstrapSchema>;

/** An attempt to carry out a job. Jobs of plan version 3 have only one, and no attempt id. */
export type ClaimAttempt = Readonly<{
  jobId: string;
  identityKey: string;
  attemptId?: string;
  state: AttemptState;
}>;

const attemptStates = [
  'preparing',
  'ready_to_publish',
  'paused',
  'needs_attention',
  'published',
] as const;
type AttemptState = (typeof attemptStates)[number];

const selectivePlanVersion = 3;

/**
 * Records who claims which old data and how far the claim has got, in the database that the claim writes into. Every
 * write throws unless the process owns the device's data.
 */
export class IdentityClaimLedgerRepository {
  readonly #database: AppDatabase;
  readonly #assertExclusive: () => void;
  /** Permits read the job before each step, so its query is built once. */
  readonly #findJob: ReturnType<typeof prepareJobQuery>;
  readonly #verifyItem: Database.Statement<[Record<string, string>]>;
  readonly #findClaimed: Database.Statement<[component: string, sourceKey: string]>;

  constructor(database: AppDatabase, assertExclusive: () => void) {
    this.#database = database;
    this.#assertExclusive = assertExclusive;
    this.#findJob = prepareJobQuery(database);
    this.#verifyItem = database.$client.prepare(`UPDATE identity_claim_items SET state = 'verified'
      WHERE job_id = @jobId AND component = @component AND source_key = @sourceKey AND target_digest = @digest
        AND (state = 'pending' OR
          (SELECT plan_version FROM identity_claim_jobs WHERE job_id = @jobId) <> ${selectivePlanVersion})`);
    this.#findClaimed = database.$client
      .prepare(`SELECT 1 FROM identity_claim_jobs JOIN identity_claim_items
      USING (job_id) WHERE identity_claim_jobs.state = 'published' AND component = ? AND source_key = ?`);
  }

  getJob(jobId: string): Job | undefined {
    return this.#findJob.get({ jobId });
  }

  requireJob(jobId: string): Job {
    const job = this.getJob(jobId);
    if (!job) throw new IdentityClaimError('CLAIM_JOB_MISSING');
    return job;
  }

  /** Returns whether a finished claim has taken the item over. */
  wasClaimed(component: ClaimComponentName, sourceKey: string): boolean {
    return this.#findClaimed.get(component, sourceKey) !== undefined;
  }

  /** Removes what earlier selective jobs have left. Published ones stay. */
  prepareNewSelectiveJob(): void {
    this.#write(() => {
      const unpublished = this.#database
        .select()
        .from(identityClaimJobs)
        .where(ne(identityClaimJobs.state, 'published'))
        .all();
      if (unpublished.some(({ planVersion }) => planVersion !== selectivePlanVersion)) {
        throw new IdentityClaimError('CLAIM_BOOTSTRAP_LEDGER_CONFLICT');
      }
      for (const { jobId, sourceId } of unpublished) this.#remove(jobId, sourceId);
    });
  }

  /** Registers the plan that the user has confirmed as a claimed job. */
  registerSelective(
    jobId: string,
    plan: SelectiveMigrationPlan,
    backupManifestDigest: string,
  ): void {
    selectiveJobIdSchema.parse(jobId);
    const { sourceId, cutoverAt, claimantIdentityKey } = selectiveMigrationPlanSchema.parse(plan);
    const backupManifestHash = claimDigestSchema.parse(backupManifestDigest);
    this.#write(() => {
      if (this.getJob(jobId)) throw new IdentityClaimError('SELECTIVE_JOB_ALREADY_PREPARED');
      const { state } = identityClaimJobs;
      const other = this.#database.select().from(identityClaimJobs).where(ne(state, 'published'));
      if (other.get()) throw new IdentityClaimError('SELECTIVE_CANDIDATE_NOT_EMPTY');
      this.#insert(
        { sourceId, backupManifestHash, discoveredAt: cutoverAt },
        {
          jobId,
          sourceId,
          claimantIdentityKey,
          claimTrigger: 'selective_confirmed',
          planVersion: selectivePlanVersion,
          state: 'claimed',
          createdAt: cutoverAt,
        },
      );
    });
  }

  /** Registers the job of the record that an earlier release left, or verifies that it is registered so. */
  registerBootstrap(value: BootstrapRecord): void {
    const record = claimBootstrapSchema.parse(value);
    const { sourceId, jobId, claimant, backup, createdAt, planVersion } = record;
    if (!backup) throw new IdentityClaimError('CLAIM_BACKUP_REQUIRED');
    this.#write(() => {
      if (this.getJob(jobId)) {
        this.verifyBootstrap(record);
        return;
      }
      const claimantIdentityKey = claimantOf(record);
      const waiting = claimant.trigger === 'awaiting_login' ? 'unclaimed' : 'needs_attention';
      this.#insert(
        { sourceId, backupManifestHash: backup.manifestDigest, discoveredAt: createdAt },
        {
          jobId,
          sourceId,
          claimantIdentityKey,
          claimTrigger: claimant.trigger,
          planVersion,
          state: claimantIdentityKey ? 'claimed' : waiting,
          createdAt,
        },
      );
    });
  }

  /** Throws `CLAIM_BOOTSTRAP_LEDGER_CONFLICT` unless the registered job is that of the record. */
  verifyBootstrap(record: BootstrapRecord): void {
    const job = this.getJob(record.jobId);
    const source = this.#database
      .select()
      .from(legacyMigrationSources)
      .where(eq(legacyMigrationSources.sourceId, record.sourceId))
      .get();
    const identityKey = claimantOf(record);
    // After the handoff the ledger decides who the claimant is.
    const isClaimantFixed = identityKey !== null || record.handoff === 'bootstrap';
    const isTriggerFixed = record.handoff === 'bootstrap';
    const isSame =
      job?.sourceId === record.sourceId &&
      job.planVersion === record.planVersion &&
      job.createdAt === record.createdAt &&
      source?.backupManifestHash === record.backup?.manifestDigest &&
      (!isClaimantFixed || job.claimantIdentityKey === identityKey) &&
      (!isTriggerFixed || job.claimTrigger === record.claimant.trigger);
    if (!isSame) throw new IdentityClaimError('CLAIM_BOOTSTRAP_LEDGER_CONFLICT');
  }

  /** Gives the job to the first identity that signs in. Changes nothing if it has a claimant. */
  claimFirstLogin(jobId: string, identityKey: string): void {
    claimIdentityKeySchema.parse(identityKey);
    this.#assertExclusive();
    this.requireJob(jobId);
    const { claimantIdentityKey, claimTrigger, state } = identityClaimJobs;
    this.#database
      .update(identityClaimJobs)
      .set({ claimantIdentityKey: identityKey, claimTrigger: 'first_login', state: 'claimed' })
      .where(
        and(
          eq(identityClaimJobs.jobId, jobId),
          isNull(claimantIdentityKey),
          eq(claimTrigger, 'awaiting_login'),
          eq(state, 'unclaimed'),
        ),
      )
      .run();
  }

  /** Returns the job's current attempt, or null if there is none yet. */
  readAttempt(jobId: string): ClaimAttempt | null {
    const job = this.getJob(jobId);
    if (!job?.claimantIdentityKey) return null;
    const isSelective = job.planVersion === selectivePlanVersion;
    if (isSelective && job.attemptId !== null) throw new IdentityClaimError('CLAIM_ATTEMPT_STALE');
    if (!isSelective && job.attemptId === null) return null;
    const state = attemptStates.find((known) => known === job.state);
    if (!state) return null;
    return Object.freeze({
      jobId,
      identityKey: job.claimantIdentityKey,
      ...(job.attemptId !== null && { attemptId: job.attemptId }),
      state,
    });
  }

  /** Returns the job of the attempt. Throws `CLAIM_ATTEMPT_STALE` if it is not the job's current one. */
  assertAttempt({ jobId, identityKey, attemptId }: ClaimAttempt): Job {
    const current = this.readAttempt(jobId);
    const isCurrent = current?.identityKey === identityKey && current.attemptId === attemptId;
    if (!isCurrent) throw new IdentityClaimError('CLAIM_ATTEMPT_STALE');
    return this.requireJob(jobId);
  }

  /** Starts an attempt of a claimed job, or a new one of a job that was suspended. Discards the items of the last one. */
  startAttempt(jobId: string, components: readonly ClaimComponentName[]): ClaimAttempt {
    return this.#write(() => {
      const { planVersion, state } = this.requireJob(jobId);
      const isSelective = planVersion === selectivePlanVersion;
      const startable = isSelective
        ? ['claimed']
        : ['claimed', 'preparing', 'paused', 'needs_attention'];
      if (!startable.includes(state)) throw new IdentityClaimError('CLAIM_ATTEMPT_STALE');
      this.#removeProgress(jobId);
      const attemptId = isSelective ? null : randomUUID();
      this.#update(jobId, { state: 'preparing', attemptId, manifestHash: null });
      const rows = components.map((component) => ({ jobId, component, state: 'pending' as const }));
      if (rows.length > 0) this.#database.insert(identityClaimComponents).values(rows).run();
      const attempt = this.readAttempt(jobId);
      if (!attempt) throw new IdentityClaimError('CLAIM_ATTEMPT_STALE');
      return attempt;
    });
  }

  /** Registers what a component is going to write. */
  registerItems(
    attempt: ClaimAttempt,
    component: ClaimComponentName,
    items: Iterable<ClaimItem>,
  ): void {
    this.#write(() => {
      const { jobId } = this.assertAttempt(attempt);
      for (const { sourceKey, digest } of items) {
        const targetDigest = claimDigestSchema.parse(digest);
        const item = { jobId, component, sourceKey, targetDigest, state: 'pending' as const };
        this.#database.insert(identityClaimItems).values(item).run();
      }
    });
  }

  recordManifest(attempt: ClaimAttempt, manifestHash: string): void {
    this.#write(() => {
      const { jobId } = this.assertAttempt(attempt);
      this.#update(jobId, { manifestHash: claimDigestSchema.parse(manifestHash) });
    });
  }

  /** Marks items as written. Throws, and marks none, if one of them is unknown or has another digest. */
  verifyItems(
    attempt: ClaimAttempt,
    component: ClaimComponentName,
    items: Iterable<ClaimItem>,
    assertCurrent: () => void,
    signal?: AbortSignal,
  ): void {
    const check = (): void => {
      this.#assertExclusive();
      assertCurrent();
      if (signal?.aborted) throw new IdentityClaimError('CLAIM_INTERRUPTED');
    };
    check();
    this.#write(() => {
      // Nothing else runs until the transaction has ended, so the attempt is checked before and after the items.
      const { jobId } = this.assertAttempt(attempt);
      for (const { sourceKey, digest } of items) {
        const { changes } = this.#verifyItem.run({ jobId, component, sourceKey, digest });
        if (changes !== 1) throw new IdentityClaimError('CLAIM_ITEM_MISMATCH');
      }
      check();
      this.assertAttempt(attempt);
    });
  }

  /** Allows the publication of an attempt whose items are all verified. */
  ready(attempt: ClaimAttempt): void {
    this.#write(() => {
      const { jobId, manifestHash } = this.assertAttempt(attempt);
      if (manifestHash === null) throw new IdentityClaimError('CLAIM_MANIFEST_REQUIRED');
      const isOpen = and(
        eq(identityClaimItems.jobId, jobId),
        ne(identityClaimItems.state, 'verified'),
      );
      if (this.#database.select().from(identityClaimItems).where(isOpen).get()) {
        throw new IdentityClaimError('CLAIM_ITEMS_INCOMPLETE');
      }
      this.#database
        .update(identityClaimComponents)
        .set({ state: 'ready' })
        .where(eq(identityClaimComponents.jobId, jobId))
        .run();
      this.#update(jobId, { state: 'ready_to_publish' });
    });
  }

  /** Finishes the job. Call it in the transaction that writes the claimed rows. */
  publish(attempt: ClaimAttempt): void {
    this.#write(() => {
      const { jobId, state } = this.assertAttempt(attempt);
      if (state !== 'ready_to_publish') throw new IdentityClaimError('CLAIM_ITEMS_INCOMPLETE');
      this.#update(jobId, { state: 'published' });
    });
  }

  /** Records that an attempt was cancelled ("paused") or has failed. Its permits are no longer valid. */
  suspend(attempt: ClaimAttempt, state: 'paused' | 'needs_attention'): void {
    this.#write(() => {
      const job = this.assertAttempt(attempt);
      if (job.state !== 'published') this.#update(job.jobId, { state });
    });
  }

  #write<Result>(work: () => Result): Result {
    this.#assertExclusive();
    return writeTransaction(work, this.#database);
  }

  #insert(
    source: typeof legacyMigrationSources.$inferInsert,
    job: typeof identityClaimJobs.$inferInsert,
  ): void {
    // A source that several jobs claim from is registered by the first of them.
    this.#database.insert(legacyMigrationSources).values(source).onConflictDoNothing().run();
    this.#database.insert(identityClaimJobs).values(job).run();
  }

  #update(jobId: string, change: Partial<Job>): void {
    this.#database
      .update(identityClaimJobs)
      .set(change)
      .where(eq(identityClaimJobs.jobId, jobId))
      .run();
  }

  #removeProgress(jobId: string): void {
    this.#database.delete(identityClaimItems).where(eq(identityClaimItems.jobId, jobId)).run();
    this.#database
      .delete(identityClaimComponents)
      .where(eq(identityClaimComponents.jobId, jobId))
      .run();
  }

  #remove(jobId: string, sourceId: string): void {
    this.#removeProgress(jobId);
    this.#database.delete(identityClaimJobs).where(eq(identityClaimJobs.jobId, jobId)).run();
    const hasOther = this.#database
      .select()
      .from(identityClaimJobs)
      .where(eq(identityClaimJobs.sourceId, sourceId))
      .get();
    if (hasOther) return;
    this.#database
      .delete(legacyMigrationSources)
      .where(eq(legacyMigrationSources.sourceId, sourceId))
      .run();
  }
}

function prepareJobQuery(database: AppDatabase) {
  return database
    .select()
    .from(identityClaimJobs)
    .where(eq(identityClaimJobs.jobId, sql.placeholder('jobId')))
    .prepare();
}

function claimantOf({ claimant }: BootstrapRecord): string | null {
  return 'identityKey' in claimant ? claimant.identityKey : null;
}
