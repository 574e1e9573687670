import {
  assertClaimPhysicalDirectory,
  bindClaimSourceRoot,
} from '#main/lib/system/claim-files/source-root.ts';
import {
  identityIsolationStartupFor,
  writeIdentityIsolationFlag,
  type IdentityIsolationStartup,
} from '#main/lib/system/identity-startup/isolation-flag.ts';
import type { SelectiveDurability } from '#main/lib/system/identity-startup/durability.ts';
import { SelectiveJobDirectories } from '#main/lib/system/identity-startup/job-directories.ts';
import { selectiveDigest } from '#main/lib/system/identity-startup/selective-digest.ts';
import type { SelectiveRoots } from '#main/lib/data/paths/startup-roots.ts';
import { CodedError } from '#shared/errors.ts';
import { claimDigestSchema } from '#main/lib/identity-claims/claim-records.ts';
import { AccountReminders } from './account-reminders.ts';
import {
  initialState,
  populationStatusOf,
  withEvent,
  type SelectiveEnvironmentEvent,
  type SelectiveEnvironmentState,
  type SelectiveEnvironmentStatus,
  type SelectiveEventKind,
} from './environment-state.ts';
import {
  selectiveDatabaseBackupSchema,
  selectiveMigrationPlanSchema,
  type SelectiveDatabaseBackup,
  type SelectiveMigrationPlan,
} from './plan-records.ts';

/** An account whose status has not changed is reported again after this time. */
const observationInterval = 24 * 60 * 60 * 1000;

/** Receives each new state and the ids of the events that were in the outbox before. */
export type OnCommitted = (
  userData: string,
  state: SelectiveEnvironmentState,
  previousIds: ReadonlySet<string>,
) => void;

/**
 * Tracks a migration of the device's shared data and refuses steps that are out of order. The state lives only in memory:
 * what has happened for good is in the claim ledger, and the isolation flag follows from it (`published-job.ts`).
 */
export class SelectiveEnvironmentStore {
  readonly #source: SelectiveRoots;
  readonly #durability: SelectiveDurability;
  readonly #onCommitted: OnCommitted | undefined;
  readonly #startup: IdentityIsolationStartup;
  readonly #jobs: SelectiveJobDirectories;
  readonly #reminders: AccountReminders;
  #state: SelectiveEnvironmentState | null = null;
  /** The job whose isolation flag this process has written. The next launch runs in that job's environment. */
  #publishedJobId: string | null = null;

  constructor(
    source: SelectiveRoots,
    durability: SelectiveDurability,
    onCommitted?: OnCommitted,
    startup?: IdentityIsolationStartup,
  ) {
    this.#jobs = new SelectiveJobDirectories(source, durability);
    this.#startup = startup ?? identityIsolationStartupFor(source);
    this.#source = this.#startup.source;
    assertClaimPhysicalDirectory(this.#source.userData);
    this.#durability = durability;
    this.#onCommitted = onCommitted;
    this.#reminders = new AccountReminders(this.#source);
  }

  get source(): SelectiveRoots {
    return this.#source;
  }

  read(): SelectiveEnvironmentState | null {
    return structuredClone(this.#state);
  }

  /** Returns the state for the update guard, which blocks updates during a migration. */
  readStartupReadiness(): SelectiveEnvironmentState | null {
    return this.read();
  }

  currentStatus(): SelectiveEnvironmentStatus | null {
    return this.#state?.status ?? null;
  }

  /** Returns the job environment that this launch runs in, or null. */
  readActiveEnvironment(): IdentityIsolationStartup['active'] {
    return this.#startup.active;
  }

  readConfirmedPlan(): SelectiveMigrationPlan | null {
    return structuredClone(this.#state?.confirmedPlan?.plan) ?? null;
  }

  isMigrationAllowed(): boolean {
    if (this.#startup.active || this.#state?.databaseCommitted) return false;
    return !this.#state || ['pending', 'failed', 'cancelled'].includes(this.#state.status);
  }

  isAttemptCancelled(jobId: string): boolean {
    return this.#state?.jobId === jobId && this.#state.attemptResult === 'cancelled';
  }

  /** Returns the roots of the state's job. */
  candidate(
    state: Pick<SelectiveEnvironmentState, 'jobId'> = this.#requireStoredState(),
  ): SelectiveRoots {
    if (!state.jobId) throw new CodedError('SELECTIVE_JOB_REQUIRED');
    return this.#jobs.roots(state.jobId);
  }

  /** Initializes the state and returns the roots that this launch works on. */
  resolve(): {
    mode: 'isolated' | 'shared';
    roots: SelectiveRoots;
    state: SelectiveEnvironmentState;
  } {
    const state = this.initialize();
    const { active } = this.#startup;
    return { mode: active ? 'isolated' : 'shared', roots: active?.roots ?? this.#source, state };
  }

  /** Returns a copy of the state. Throws if the store is not initialized. */
  requireState(): SelectiveEnvironmentState {
    return structuredClone(this.#requireStoredState());
  }

  assertAttemptNotCancelled(jobId: string): void {
    if (this.#requireStoredState().jobId !== jobId) throw new CodedError('SELECTIVE_ATTEMPT_STALE');
    if (this.isAttemptCancelled(jobId)) throw new CodedError('SELECTIVE_USER_CANCELLED');
  }

  assertPreparingAttempt(jobId: string): void {
    this.assertAttemptNotCancelled(jobId);
    const { status, attemptResult } = this.#requireStoredState();
    if (status !== 'preparing' || attemptResult !== null) {
      throw new CodedError('SELECTIVE_ATTEMPT_STALE');
    }
  }

  assertCandidateAdmitted(jobId: string): SelectiveRoots {
    this.assertAttemptNotCancelled(jobId);
    if (this.#requireStoredState().attemptResult !== null)
      throw new CodedError('SELECTIVE_ATTEMPT_STALE');
    return this.#jobs.assertExists(jobId);
  }

  admitCandidate(jobId: string): SelectiveRoots {
    this.assertPreparingAttempt(jobId);
    return this.assertCandidateAdmitted(jobId);
  }

  /** Throws if the device's directories are unsafe or have moved since the process bound them. */
  assertLegacySource(): void {
    bindClaimSourceRoot(this.#source.sdkRoot);
    assertClaimPhysicalDirectory(this.#source.userData);
    assertClaimPhysicalDirectory(this.#source.sdkRoot);
  }

  /** Throws unless this launch may open the shared data. */
  assertSharedReaderCompatible(): void {
    this.#durability.assertExclusive();
    if (this.#startup.active) throw new CodedError('SELECTIVE_COMPATIBLE_READER_REQUIRED');
    this.assertLegacySource();
  }

  initialize(): SelectiveEnvironmentState {
    if (this.#state) return structuredClone(this.#state);
    const { active } = this.#startup;
    if (active) return this.#save(initialState(active.jobId));
    this.assertLegacySource();
    return this.#save(withEvent(initialState(null), 'pending_detected'));
  }

  /**
   * Starts an attempt in a new job. `assertAuthorized` refuses by throwing. It must be synchronous, so that
   * nothing changes between its decision and the creation of the job.
   */
  accept(assertAuthorized: () => unknown, accountRef: string | null = null) {
    this.initialize();
    const { databaseCommitted } = this.#requireStoredState();
    if (!this.isMigrationAllowed()) {
      throw new CodedError(
        databaseCommitted
          ? 'SELECTIVE_DATABASE_ALREADY_PUBLISHED'
          : 'SELECTIVE_ATTEMPT_IN_PROGRESS',
      );
    }
    const attemptAccountRef = claimDigestSchema.nullable().parse(accountRef);
    this.#durability.assertExclusive();
    assertSynchronous(assertAuthorized());
    this.assertLegacySource();
    const { jobId } = this.#jobs.allocate();
    this.#publishedJobId = null;
    return this.#update('attempt_accepted', {
      status: 'preparing',
      jobId,
      attemptAccountRef,
      attemptResult: null,
      attemptFailureReason: undefined,
      confirmedPlan: undefined,
      databaseBackup: undefined,
      databaseCommitted: false,
      isolatedReadyAt: null,
    });
  }

  begin(jobId: string): SelectiveEnvironmentState {
    this.assertPreparingAttempt(jobId);
    return this.#update('attempt_started');
  }

  /**
   * Marks the attempt as cancelled. No new attempt can start until `finishCancelledAttempt` confirms the
   * clean-up.
   */
  cancelAttempt(jobId: string): void {
    if (this.isAttemptCancelled(jobId)) return;
    this.assertPreparingAttempt(jobId);
    if (this.#requireStoredState().databaseCommitted || this.#publishedJobId) {
      throw new CodedError('SELECTIVE_ALREADY_ACTIVATED');
    }
    this.#update('attempt_cancelled', { attemptResult: 'cancelled' }, { reason: 'USER_CANCELLED' });
  }

  finishCancelledAttempt(jobId: string): void {
    const state = this.#requireStoredState();
    if (!this.isAttemptCancelled(jobId)) throw new CodedError('SELECTIVE_ATTEMPT_STALE');
    if (state.databaseCommitted) throw new CodedError('SELECTIVE_DATABASE_ALREADY_PUBLISHED');
    const revision = state.revision + 1;
    this.#save({ ...state, status: 'cancelled', revision, updatedAt: Date.now() });
  }

  /**
   * Records a failure. One that is not retryable, and any after the commit, blocks new attempts and updates until the next
   * launch.
   */
  recordAttemptFailure(
    jobId: string,
    reason: string,
    stage: string,
    retryable = true,
    initiatorUid?: string,
  ): void {
    const state = this.#requireStoredState();
    if (state.jobId !== jobId) throw new CodedError('SELECTIVE_ATTEMPT_STALE');
    const isOver = state.attemptResult !== null || state.status === 'isolated';
    if (isOver || this.#startup.active) return;
    const mayRetry = retryable && !state.databaseCommitted;
    this.#update(
      'attempt_failed',
      {
        status: mayRetry ? 'failed' : state.status,
        attemptResult: 'failed',
        attemptFailureReason: reason,
      },
      { reason, failureStage: stage, ...(initiatorUid && { initiatorUid }) },
    );
  }

  /** Stores the plan and returns its digest. */
  confirmPlan(plan: SelectiveMigrationPlan): string {
    const confirmed = selectiveMigrationPlanSchema.parse(plan);
    const state = this.#requireStoredState();
    if (!state.jobId) throw new CodedError('SELECTIVE_JOB_REQUIRED');
    this.assertPreparingAttempt(state.jobId);
    if (confirmed.sourceId !== state.sourceId) throw new CodedError('SELECTIVE_SOURCE_CHANGED');
    const digest = selectiveDigest(confirmed);
    if (state.confirmedPlan && state.confirmedPlan.digest !== digest) {
      throw new CodedError('SELECTIVE_PLAN_CONFLICT');
    }
    this.#save({ ...state, confirmedPlan: { digest, plan: confirmed } });
    return digest;
  }

  recordDatabaseBackup(record: SelectiveDatabaseBackup): void {
    const databaseBackup = selectiveDatabaseBackupSchema.parse(record);
    this.assertPreparingAttempt(databaseBackup.jobId);
    const state = this.#requireStoredState();
    if (databaseBackup.sourceId !== state.sourceId) throw new CodedError('CLAIM_BACKUP_CONFLICT');
    this.#save({ ...state, databaseBackup });
  }

  /**
   * Records that the transaction which publishes the job is committed. Call it only then: if the process is killed before
   * `activateDirect`, the next launch finds the published job in the ledger and completes it.
   */
  recordDatabaseCommit(jobId: string): void {
    this.assertPreparingAttempt(jobId);
    this.#save({ ...this.#requireStoredState(), databaseCommitted: true });
  }

  /** Ends an attempt that has copied the data. The device keeps its environment. */
  completeCopy(jobId: string): SelectiveEnvironmentState {
    this.assertPreparingAttempt(jobId);
    if (!this.#requireStoredState().databaseCommitted) {
      throw new CodedError('SELECTIVE_ATTEMPT_NOT_READY');
    }
    const isolatedReadyAt = Date.now();
    return this.#update('isolated_ready', {
      status: 'isolated',
      isolatedReadyAt,
      attemptResult: 'succeeded',
    });
  }

  /** Makes the next launch run in the job's environment. This launch keeps its own. */
  activateDirect(jobId: string): SelectiveEnvironmentState {
    const assertCurrent = (): void => void this.admitCandidate(jobId);
    assertCurrent();
    writeIdentityIsolationFlag(
      this.#source.userData,
      jobId,
      this.#durability,
      assertCurrent,
      () => {
        this.#publishedJobId = jobId;
      },
    );
    return this.#update('isolated_activated', { status: 'isolated', databaseCommitted: true });
  }

  /** Records that the first launch in the new environment succeeded. */
  confirmIsolatedReady(jobId: string): void {
    if (this.#startup.active?.jobId !== jobId) throw new CodedError('SELECTIVE_ATTEMPT_STALE');
    if (this.initialize().isolatedReadyAt !== null) return;
    this.#update('isolated_ready', {
      status: 'isolated',
      isolatedReadyAt: Date.now(),
      attemptResult: 'succeeded',
    });
  }

  /** Reports the signed-in account's migration status after each change, and otherwise once a day. */
  observeAccount(accountRef: string | null, now = Date.now()): void {
    const state = this.#state;
    if (!state || state.status === 'preparing') return;
    const account = state.status === 'isolated' ? state.attemptAccountRef : accountRef;
    const status = populationStatusOf(state);
    const isKnown = state.observedAccountRef === account && state.observedStatus === status;
    if (state.observedAt !== null && isKnown && now - state.observedAt < observationInterval) {
      return;
    }
    this.#update(
      'status_observed',
      { observedAt: now, observedAccountRef: account, observedStatus: status },
      { jobId: null, attemptResult: null, accountRef: account },
    );
  }

  isDeferredForAccount(account: string): boolean {
    return this.#reminders.isDeferred(account);
  }

  deferForAccount(account: string): void {
    if (account === '') throw new CodedError('SELECTIVE_IDENTITY_REQUIRED');
    if (!this.isMigrationAllowed()) throw new CodedError('SELECTIVE_ATTEMPT_IN_PROGRESS');
    this.#reminders.defer(account, this.#durability);
  }

  #requireStoredState(): SelectiveEnvironmentState {
    if (!this.#state) throw new CodedError('SELECTIVE_JOB_NOT_INITIALIZED');
    return this.#state;
  }

  #update(
    kind: SelectiveEventKind,
    change: Partial<SelectiveEnvironmentState> = {},
    eventFields?: Partial<SelectiveEnvironmentEvent>,
  ): SelectiveEnvironmentState {
    const state = this.#requireStoredState();
    const revision = state.revision + 1;
    return this.#save(
      withEvent({ ...state, ...change, revision, updatedAt: Date.now() }, kind, eventFields),
    );
  }

  /** Stores and returns copies, so that no caller can change the stored state. */
  #save(state: SelectiveEnvironmentState): SelectiveEnvironmentState {
    const previousIds = new Set(this.#state?.outbox.map(({ id }) => id));
    this.#state = structuredClone(state);
    try {
      this.#onCommitted?.(this.#source.userData, structuredClone(state), previousIds);
    } catch {
      // The hook only reports; its failure must not stop the migration.
    }
    return structuredClone(state);
  }
}

function assertSynchronous(result: unknown): void {
  const isObject = typeof result === 'object' && result !== null;
  if (isObject && 'then' in result) {
    throw new CodedError('SELECTIVE_ASYNC_VERIFICATION_NOT_ALLOWED');
  }
}
