import { randomUUID } from 'node:crypto';
import {
  assertClaimPhysicalDirectory,
  bindClaimSourceRoot,
} from '#main/lib/system/claim-files/source-root.ts';
import {
  identityIsolationStartupFor,
  writeIdentityIsolationFlag,
  type IdentityIsolationStartup,
} from '#main/lib/system/identity-startup/isolation-flag.ts';
import {
  SelectiveJobDirectories,
  type AssertExclusive,
} from '#main/lib/system/identity-startup/job-directories.ts';
import { selectiveDigest } from '#main/lib/system/identity-startup/selective-digest.ts';
import type { SelectiveRoots } from '#main/lib/data/paths/startup-roots.ts';
import { CodedError } from '#shared/errors.ts';
import { claimDigestSchema } from '../identity-claims/claim-records.ts';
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

/** How long an unchanged state of one account is not worth another event. */
const observationInterval = 24 * 60 * 60 * 1000;

/** Gets the new state and which events it had before. */
export type OnCommitted = (
  userData: string,
  state: SelectiveEnvironmentState,
  previousIds: ReadonlySet<string>,
) => void;

interface StoreOptions {
  source: SelectiveRoots;
  /** Throws unless this process alone may write to the device's data. */
  assertExclusive: AssertExclusive;
  onCommitted?: OnCommitted;
  startup?: IdentityIsolationStartup;
}

/**
 * Knows how far the device is in moving its shared data into one identity, and refuses what does not fit to
 * that. The state lives as long as the process; the isolation flag and the job directories tell the next one.
 */
export class SelectiveEnvironmentStore {
  readonly #source: SelectiveRoots;
  readonly #assertExclusive: AssertExclusive;
  readonly #onCommitted: OnCommitted | undefined;
  readonly #startup: IdentityIsolationStartup;
  readonly #jobs: SelectiveJobDirectories;
  readonly #reminders: AccountReminders;
  #state: SelectiveEnvironmentState | null = null;
  /** Whose flag this process has written: from then on the next launch is that job's. */
  #publishedJobId: string | null = null;

  constructor({ source, assertExclusive, onCommitted, startup }: StoreOptions) {
    this.#jobs = new SelectiveJobDirectories(source, assertExclusive);
    this.#startup = startup ?? identityIsolationStartupFor(source);
    this.#source = this.#startup.source;
    assertClaimPhysicalDirectory(this.#source.userData);
    this.#assertExclusive = assertExclusive;
    this.#onCommitted = onCommitted;
    this.#reminders = new AccountReminders(this.#source);
  }

  get source(): SelectiveRoots {
    return this.#source;
  }

  read(): SelectiveEnvironmentState | null {
    return structuredClone(this.#state);
  }

  /** For whoever must not replace the program while data is on the move. */
  readStartupReadiness(): SelectiveEnvironmentState | null {
    return this.read();
  }

  currentStatus(): SelectiveEnvironmentStatus | null {
    return this.#state?.status ?? null;
  }

  /** The environment that this launch runs in. */
  readActiveEnvironment(): IdentityIsolationStartup['active'] {
    return this.#startup.active;
  }

  readCandidateAuthorization(): Readonly<
    Pick<SelectiveEnvironmentState, 'sourceId' | 'revision' | 'status' | 'jobId' | 'attemptResult'>
  > | null {
    if (!this.#state) return null;
    const { sourceId, revision, status, jobId, attemptResult } = this.#state;
    return Object.freeze({ sourceId, revision, status, jobId, attemptResult });
  }

  readConfirmedPlan(): SelectiveMigrationPlan | null {
    return structuredClone(this.#state?.confirmedPlan?.plan) ?? null;
  }

  isMigrationAllowed(): boolean {
    if (this.#startup.active) return false;
    return !this.#state || ['pending', 'failed', 'cancelled'].includes(this.#state.status);
  }

  isAttemptCancelled(jobId: string): boolean {
    return this.#state?.jobId === jobId && this.#state.attemptResult === 'cancelled';
  }

  /** The roots of the job that the state names. */
  candidate(state: Pick<SelectiveEnvironmentState, 'jobId'> = this.requireState()): SelectiveRoots {
    if (!state.jobId) throw new CodedError('SELECTIVE_JOB_REQUIRED');
    return this.#jobs.roots(state.jobId);
  }

  /** Which data this launch works on. */
  resolve(): {
    mode: 'isolated' | 'shared';
    roots: SelectiveRoots;
    state: SelectiveEnvironmentState;
  } {
    const state = this.initialize();
    const { active } = this.#startup;
    return { mode: active ? 'isolated' : 'shared', roots: active?.roots ?? this.#source, state };
  }

  requireState(): SelectiveEnvironmentState {
    if (!this.#state) throw new CodedError('SELECTIVE_JOB_NOT_INITIALIZED');
    return this.#state;
  }

  assertAttemptNotCancelled(jobId: string): void {
    if (this.requireState().jobId !== jobId) throw new CodedError('SELECTIVE_ATTEMPT_STALE');
    if (this.isAttemptCancelled(jobId)) throw new CodedError('SELECTIVE_USER_CANCELLED');
  }

  assertPreparingAttempt(jobId: string): void {
    this.assertAttemptNotCancelled(jobId);
    const { status, attemptResult } = this.requireState();
    if (status !== 'preparing' || attemptResult !== null) {
      throw new CodedError('SELECTIVE_ATTEMPT_STALE');
    }
  }

  assertCandidateAdmitted(jobId: string): SelectiveRoots {
    this.assertAttemptNotCancelled(jobId);
    if (this.requireState().attemptResult !== null) throw new CodedError('SELECTIVE_ATTEMPT_STALE');
    return this.#jobs.assertExists(jobId);
  }

  admitCandidate(jobId: string): SelectiveRoots {
    this.assertPreparingAttempt(jobId);
    return this.assertCandidateAdmitted(jobId);
  }

  /** The device's directories are there, and where they were when this process first looked. */
  assertLegacySource(): void {
    bindClaimSourceRoot(this.#source.sdkRoot);
    assertClaimPhysicalDirectory(this.#source.userData);
    assertClaimPhysicalDirectory(this.#source.sdkRoot);
  }

  /** Whoever opens the shared data asks first. */
  assertSharedReaderCompatible(): void {
    this.#assertExclusive();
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
   * Begins an attempt in a new job. The authorisation refuses by throwing, and at once: nothing may change
   * between its decision and the job.
   */
  accept(assertAuthorized: () => unknown, accountRef: string | null = null) {
    this.initialize();
    const { databaseCommitted, sourceId } = this.requireState();
    if (!this.isMigrationAllowed()) {
      throw new CodedError(
        databaseCommitted
          ? 'SELECTIVE_DATABASE_ALREADY_PUBLISHED'
          : 'SELECTIVE_ATTEMPT_IN_PROGRESS',
      );
    }
    const attemptAccountRef = claimDigestSchema.nullable().parse(accountRef);
    this.#assertExclusive();
    assertSynchronous(assertAuthorized());
    this.assertLegacySource();
    const { jobId } = this.#jobs.allocate();
    this.#publishedJobId = null;
    return this.#update('attempt_accepted', {
      status: 'preparing',
      jobId,
      // What the committed attempt has left is other data than it began with.
      sourceId: databaseCommitted ? randomUUID() : sourceId,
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

  /** The environment counts as busy until `finishCancelledAttempt` says that everything is cleaned up. */
  cancelAttempt(jobId: string): void {
    if (this.isAttemptCancelled(jobId)) return;
    this.assertPreparingAttempt(jobId);
    if (this.requireState().databaseCommitted || this.#publishedJobId) {
      throw new CodedError('SELECTIVE_ALREADY_ACTIVATED');
    }
    this.#update('attempt_cancelled', { attemptResult: 'cancelled' }, { reason: 'USER_CANCELLED' });
  }

  finishCancelledAttempt(jobId: string): void {
    const state = this.requireState();
    if (!this.isAttemptCancelled(jobId)) throw new CodedError('SELECTIVE_ATTEMPT_STALE');
    if (state.databaseCommitted) throw new CodedError('SELECTIVE_DATABASE_ALREADY_PUBLISHED');
    const revision = state.revision + 1;
    this.#save({ ...state, status: 'cancelled', revision, updatedAt: Date.now() });
  }

  /** After a failure that cannot be retried, nothing begins and nothing is updated until the next launch. */
  recordAttemptFailure(
    jobId: string,
    reason: string,
    stage: string,
    { retryable = true, initiatorUid }: { retryable?: boolean; initiatorUid?: string } = {},
  ): void {
    const state = this.requireState();
    if (state.jobId !== jobId) throw new CodedError('SELECTIVE_ATTEMPT_STALE');
    const isOver = state.attemptResult !== null || state.status === 'isolated';
    if (isOver || this.#startup.active) return;
    this.#update(
      'attempt_failed',
      {
        status: retryable ? 'failed' : state.status,
        attemptResult: 'failed',
        attemptFailureReason: reason,
      },
      { reason, failureStage: stage, ...(initiatorUid && { initiatorUid }) },
    );
  }

  /** Answers the digest by which the plan is known from now on. */
  confirmPlan(plan: SelectiveMigrationPlan): string {
    const confirmed = selectiveMigrationPlanSchema.parse(plan);
    const state = this.requireState();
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
    const state = this.requireState();
    if (databaseBackup.sourceId !== state.sourceId) throw new CodedError('CLAIM_BACKUP_CONFLICT');
    this.#save({ ...state, databaseBackup });
  }

  recordDatabaseCommit(jobId: string): void {
    this.assertPreparingAttempt(jobId);
    this.#save({ ...this.requireState(), databaseCommitted: true });
  }

  /** Makes the job's environment that of the next launch; this one keeps its own. */
  activateDirect(jobId: string): SelectiveEnvironmentState {
    const assertCurrent = (): void => void this.admitCandidate(jobId);
    assertCurrent();
    writeIdentityIsolationFlag(this.#source.userData, jobId, {
      assertCurrent,
      onPublished: () => {
        this.#publishedJobId = jobId;
      },
    });
    return this.#update('isolated_activated', { status: 'isolated', databaseCommitted: true });
  }

  /** The first launch in the new environment works. */
  confirmIsolatedReady(jobId: string): void {
    if (this.#startup.active?.jobId !== jobId) throw new CodedError('SELECTIVE_ATTEMPT_STALE');
    if (this.initialize().isolatedReadyAt !== null) return;
    this.#update('isolated_ready', {
      status: 'isolated',
      isolatedReadyAt: Date.now(),
      attemptResult: 'succeeded',
    });
  }

  /** Notes once a day, and after each change, where the signed-in account stands. */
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
    this.#reminders.defer(account, this.#assertExclusive);
  }

  #update(
    kind: SelectiveEventKind,
    change: Partial<SelectiveEnvironmentState> = {},
    facts?: Partial<SelectiveEnvironmentEvent>,
  ): SelectiveEnvironmentState {
    const state = this.requireState();
    const revision = state.revision + 1;
    return this.#save(
      withEvent({ ...state, ...change, revision, updatedAt: Date.now() }, kind, facts),
    );
  }

  /** Copies on every way out and in, so that nobody changes the state from outside. */
  #save(state: SelectiveEnvironmentState): SelectiveEnvironmentState {
    const previousIds = new Set(this.#state?.outbox.map(({ id }) => id));
    this.#state = structuredClone(state);
    try {
      this.#onCommitted?.(this.#source.userData, structuredClone(state), previousIds);
    } catch {
      // It only reports.
    }
    return structuredClone(state);
  }
}

function assertSynchronous(answer: unknown): void {
  const isObject = typeof answer === 'object' && answer !== null;
  if (isObject && 'then' in answer) {
    throw new CodedError('SELECTIVE_ASYNC_VERIFICATION_NOT_ALLOWED');
  }
}
