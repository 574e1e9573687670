import type { AppDatabase } from '#main/lib/data/db/database.ts';
import { withDataImportExclusiveLock } from '#main/lib/data/imports/import-lock.ts';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { SelectiveDurability } from '#main/lib/system/identity-startup/durability.ts';
import type { BusinessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { CodedError } from '#shared/errors.ts';
import { selectiveCandidateFailure } from '#main/lib/selective-migration/candidate-failure.ts';
import type { SelectiveEnvironmentStore } from '#main/lib/selective-migration/environment-store.ts';
import type { SelectiveMigrationPlan } from '#main/lib/selective-migration/plan-records.ts';
import { stageRecorder } from '#main/lib/selective-migration/stage-observations.ts';
import { recordMigrationInventory } from '#main/lib/selective-migration/telemetry/migration-facts.ts';
import type { UpdateMigrationGuard } from '#main/lib/selective-migration/update-guard.ts';
import type { ClaimComponentName } from '../claim-records.ts';
import type { OpenClaimComponent } from '../components/component.ts';
import { ConfirmedPlanStore } from '../permits/confirmed-plan-store.ts';
import { timeStage } from '../plan/preparation-timing.ts';
import { SelectiveClaim } from './selective-claim.ts';
import {
  type ConfirmedRequest,
  consumeSourcePreparation,
  recordSourcePreparation,
} from './source-preparation.ts';
import { openBackedUpSource, openCopiedSource, type SourceSnapshot } from './source-snapshot.ts';

const log = createCategoryLogger('Claims');

export interface MigrationRuntimeDeps {
  store: SelectiveEnvironmentStore;
  durability: SelectiveDurability;
  /** The main database, which receives copied rows. */
  getDatabase: () => AppDatabase;
  components: Partial<Record<ClaimComponentName, OpenClaimComponent>>;
  temporaryParent: string;
  admission: Pick<BusinessAdmission, 'close'>;
  updateGuard: Pick<UpdateMigrationGuard, 'acceptMigration'>;
  /** Opens the old database for a migration that changes it in place. The application offers only copies. */
  openDirectDatabase?: () => AppDatabase;
  onChange?: () => void;
  /** Keeps the details of a failure for support. */
  reportFailure?: (error: unknown, jobId: string) => Promise<void>;
}

export interface MigrationStart {
  /** Builds the plan that the user has confirmed. */
  createPlan: (facts: { sourceId: string; cutoverAt: number }) => SelectiveMigrationPlan;
  /** Throws unless the user may still start this migration. */
  assertAuthorized: () => void;
  accountRef: string | null;
}

/** Runs one attempt of a migration at a time, from the user's confirmation to its end. */
export class MigrationRuntime {
  readonly #deps: MigrationRuntimeDeps;
  readonly #plans: ConfirmedPlanStore;
  #cancellation = new AbortController();
  #running: Promise<void> | undefined;
  #progress: { done: number; total: number } | undefined;

  constructor(deps: MigrationRuntimeDeps) {
    this.#deps = deps;
    this.#plans = new ConfirmedPlanStore(deps.store, deps.durability);
  }

  get isRunning(): boolean {
    return this.#running !== undefined;
  }

  get progress(): { done: number; total: number } | undefined {
    return this.#progress;
  }

  /** Accepts an attempt and returns its job. The work continues in the background; `whenFinished` waits for it. */
  start({ createPlan, assertAuthorized, accountRef }: MigrationStart): string {
    const { store, updateGuard } = this.#deps;
    const { sourceId, jobId } = updateGuard.acceptMigration(() =>
      store.accept(assertAuthorized, accountRef),
    );
    if (!jobId) throw new CodedError('SELECTIVE_JOB_REQUIRED');
    this.#cancellation = new AbortController();
    this.#progress = undefined;
    const work = async (): Promise<void> => {
      try {
        store.begin(jobId);
        const plan = createPlan({ sourceId, cutoverAt: Date.now() });
        await withDataImportExclusiveLock(() => this.#run({ plan }, jobId));
      } catch (error) {
        await this.#recordFailure(error, jobId);
      }
    };
    this.#running = work().finally(() => {
      this.#running = undefined;
      this.#deps.onChange?.();
    });
    this.#deps.onChange?.();
    return jobId;
  }

  /** Resolves when no attempt is running. The store knows how it has ended. */
  async whenFinished(): Promise<void> {
    await this.#running;
  }

  /** Ends an attempt without a trace. Throws `SELECTIVE_ALREADY_ACTIVATED` if the data is in its accounts already. */
  cancel(jobId: string): void {
    this.#deps.store.cancelAttempt(jobId);
    this.#cancellation.abort(new CodedError('SELECTIVE_USER_CANCELLED'));
    this.#deps.onChange?.();
  }

  async #run(request: ConfirmedRequest, jobId: string): Promise<void> {
    const { store, admission, openDirectDatabase } = this.#deps;
    const planDigest = this.#plans.write(request.plan);
    // Turns wait until the attempt has ended, because they would change files that the components merge. What the user does
    // on this database would be out of sight after a migration in place.
    const reopen = admission.close(openDirectDatabase ? 'business' : 'tasks');
    const directDatabase = openDirectDatabase?.();
    try {
      await using sourceSnapshot = await timeStage(
        { jobId, purpose: 'source-snapshot' },
        'backup',
        () => this.#openSource(directDatabase, jobId),
      );
      recordSourcePreparation(request, { environment: store, jobId, sourceSnapshot });
      const { plan } = consumeSourcePreparation(request, { environment: store, jobId });
      recordMigrationInventory(store.source.userData, store.requireState(), plan);
      await this.#claim(plan, { jobId, planDigest, sourceSnapshot, directDatabase });
    } finally {
      directDatabase?.$client.close();
      reopen();
    }
  }

  async #claim(
    plan: SelectiveMigrationPlan,
    {
      jobId,
      planDigest,
      sourceSnapshot,
      directDatabase,
    }: {
      jobId: string;
      planDigest: string;
      sourceSnapshot: SourceSnapshot;
      directDatabase: AppDatabase | undefined;
    },
  ): Promise<void> {
    const { store, durability, getDatabase, components, temporaryParent, onChange } = this.#deps;
    const claim = new SelectiveClaim({
      jobId,
      plan,
      planDigest,
      isDirect: directDatabase !== undefined,
      source: sourceSnapshot,
      databasePath: PathManager.selectiveDatabase(store.source.userData).path,
      sourceRoots: store.source,
      roots: directDatabase ? store.admitCandidate(jobId) : store.source,
      database: directDatabase ?? getDatabase(),
      components,
      durability,
      assertAttempt: () => store.assertPreparingAttempt(jobId),
      signal: this.#cancellation.signal,
      temporaryParent,
      onCommitted: () => store.recordDatabaseCommit(jobId),
      onProgress: (progress) => {
        this.#progress = progress;
        onChange?.();
      },
    });
    await claim.run();
    if (directDatabase) store.activateDirect(jobId);
    else store.completeCopy(jobId);
  }

  #openSource(directDatabase: AppDatabase | undefined, jobId: string): Promise<SourceSnapshot> {
    const { store } = this.#deps;
    const { userData } = store.source;
    if (!directDatabase) return openCopiedSource(userData, this.#cancellation.signal);
    return this.#backUp(directDatabase, {
      userData,
      jobId,
      sourceId: store.requireState().sourceId,
    });
  }

  async #backUp(
    database: AppDatabase,
    facts: { userData: string; jobId: string; sourceId: string },
  ): Promise<SourceSnapshot> {
    const { snapshot, record } = await openBackedUpSource(database, facts);
    this.#deps.store.recordDatabaseBackup(record);
    return snapshot;
  }

  async #recordFailure(error: unknown, jobId: string): Promise<void> {
    const { store, reportFailure } = this.#deps;
    if (store.isAttemptCancelled(jobId)) {
      log.info('The migration was cancelled', { jobId });
      store.finishCancelledAttempt(jobId);
      return;
    }
    const reason = selectiveCandidateFailure(error);
    const stage = stageRecorder.readLatest()?.stage ?? 'migration-prepare';
    log.error('The migration has failed', { jobId, reason, stage, error });
    store.recordAttemptFailure(jobId, reason, stage);
    await reportFailure?.(error, jobId).catch((failure: unknown) => {
      log.warn('Failed to keep the details of a failed migration', { error: failure });
    });
  }
}
