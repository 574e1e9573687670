import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import {
  type IdentityStatusSource,
  onIdentityChanged,
} from '#main/auth/identity/follow-identity.ts';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { recordLocalProjectActivity } from '#main/lib/data/projects/project-records.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError } from '#shared/errors.ts';
import type { RunTrigger } from '#shared/scheduled-tasks/records.ts';
import type { IdentityCronRepository, NewTaskRow, TaskRow } from '../task-repository.ts';
import { IdentityCronRuntime, type IdentityCronRuntimeDeps } from './identity-runtime.ts';
import { type RunOptions, type TaskExecutor, TaskRuns } from './task-runs.ts';

export interface CronSchedulerDeps extends Omit<
  IdentityCronRuntimeDeps,
  'runs' | 'isModeAllowed' | 'onChanged'
> {
  accounts: IdentityStatusSource;
  onSystemResumed: (listener: (sleep: { asleepSince: number }) => void) => Dispose;
  execute: TaskExecutor;
}

/** Decides whether the tasks of an app mode may be created and run now. */
export type ModeAdmission = (sessionNamespace: string) => boolean;

/** Runs the scheduled tasks of whichever identity is active. */
export class CronScheduler {
  readonly #deps: CronSchedulerDeps;
  readonly #runs: TaskRuns;
  readonly #changed = new Emitter();
  #subscriptions: Dispose[] | undefined;
  #identityRuntime: IdentityCronRuntime | undefined;
  #modeAdmission: ModeAdmission = () => true;
  #markStarted!: () => void;
  /** Resolves when tasks can be changed, which is shortly after the window has opened. */
  readonly started = new Promise<void>((resolve) => (this.#markStarted = resolve));

  /** Fires when a task or a run has changed, possibly before its transaction has committed. */
  readonly onChanged = this.#changed.on;

  constructor(deps: CronSchedulerDeps) {
    this.#deps = deps;
    this.#runs = new TaskRuns({ ...deps, onChanged: () => this.#takeUpChange() });
  }

  /** The tasks of the running operation's identity. */
  get tasks(): IdentityCronRepository {
    return this.#requireRuntime().tasks;
  }

  start(): void {
    if (this.#subscriptions) return;
    const { accounts, onSystemResumed, tracking } = this.#deps;
    this.#subscriptions = [
      onIdentityChanged(accounts, () => this.#leaveIdentity()),
      accounts.onLocalIdentityStatusChanged(() => this.#refresh()),
      businessAdmission.onTaskExecutionResumed(() => this.#identityRuntime?.wake('migration')),
      onSystemResumed(({ asleepSince }) => {
        tracking.recordSleep(asleepSince);
        this.#identityRuntime?.wake('sleep');
      }),
      tracking.startCronTracking(),
    ];
    this.#refresh();
    this.#markStarted();
  }

  stop(): void {
    this.#deps.log.info('Stopping CronScheduler');
    disposeAll(this.#subscriptions ?? []);
    this.#subscriptions = undefined;
    this.#runs.interruptAll('app_restart');
    this.#unbind();
  }

  setModeAdmission(admission: ModeAdmission | undefined): void {
    this.#modeAdmission = admission ?? (() => true);
  }

  /** Stores a task and plans its first occurrences. Throws if its app mode allows no scheduled tasks. */
  persistNewScheduledTask(row: NewTaskRow & Pick<TaskRow, 'sessionNamespace' | 'nextRunAt'>): void {
    const { tasks, admissions } = this.#requireRuntime();
    const now = this.#deps.now();
    if (!this.#modeAdmission(row.sessionNamespace))
      throw new CodedError('CRON_MODE_POLICY_REJECTED');
    tasks.transaction(() => {
      tasks.insert(row);
      if (row.localProjectId) recordLocalProjectActivity(row.localProjectId, new Date(now));
      admissions.planner.prepareNewTask(row, now);
    });
    this.#snapshotCronTask(row.id, 'creation');
  }

  /** Takes up the current schedule of a task that was changed or enabled. */
  addTask(taskId: string): void {
    const { tasks, admissions } = this.#requireRuntime();
    const task = tasks.find(taskId);
    if (task?.enabled) admissions.planner.restoreTaskForEnable(task, this.#deps.now());
    this.#snapshotCronTask(taskId, 'change');
  }

  /** Drops what is planned for a task. A run in progress continues. */
  removeTask(taskId: string): void {
    this.#requireRuntime().admissions.cancelTask(taskId);
    this.#snapshotCronTask(taskId, 'change');
  }

  runTaskNow(
    taskId: string,
    trigger: RunTrigger,
    options: RunOptions = {},
  ): { status: 'started' | 'busy' | 'not_found' | 'mode_policy_rejected' } {
    const { tasks } = this;
    const task = tasks.find(taskId);
    if (!task) return { status: 'not_found' };
    if (task.activeRunId !== null) return { status: 'busy' };
    if (!this.#modeAdmission(task.sessionNamespace)) return { status: 'mode_policy_rejected' };
    this.#runs.begin(tasks, task, { ...options, trigger, scheduledAt: null })();
    return { status: 'started' };
  }

  suspendIdentityTasksForNamespace(namespace: string): string[] {
    return this.tasks.suspendTasksForNamespace(namespace, (taskId) => this.removeTask(taskId));
  }

  #refresh(): void {
    const { accounts, tracking } = this.#deps;
    const { scope } = accounts.getLocalIdentityStatus();
    if (!scope) return this.#identityRuntime?.pause();
    this.#identityRuntime ??= new IdentityCronRuntime(scope, {
      ...this.#deps,
      runs: this.#runs,
      isModeAllowed: (namespace) => this.#modeAdmission(namespace),
      onChanged: () => this.#changed.emit(),
    });
    tracking.activateCronTracking(scope);
    this.#identityRuntime.wake();
  }

  #leaveIdentity(): void {
    this.#runs.interruptAll('identity_unavailable');
    this.#unbind();
  }

  #unbind(): void {
    this.#deps.tracking.deactivateCronTracking();
    this.#identityRuntime?.invalidate();
    this.#identityRuntime = undefined;
  }

  #requireRuntime(): IdentityCronRuntime {
    const scope = requireChatIdentityScope();
    // A page can call in before this scheduler has heard of its identity.
    if (this.#subscriptions && this.#identityRuntime?.scope.activationId !== scope.activationId) {
      this.#leaveIdentity();
      this.#refresh();
    }
    if (!this.#identityRuntime) throw new LocalIdentityError('IDENTITY_REQUIRED');
    return this.#identityRuntime;
  }

  #snapshotCronTask(taskId: string, reason: 'creation' | 'change'): void {
    this.#deps.tracking.snapshotCronTask(taskId, reason);
    this.#takeUpChange();
  }

  #takeUpChange(): void {
    if (this.#deps.accounts.getLocalIdentityStatus().scope) this.#identityRuntime?.wake();
    this.#changed.emit();
  }
}
