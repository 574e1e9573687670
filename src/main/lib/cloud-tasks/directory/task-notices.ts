import { SESSION_NOTIFICATION, type SessionStatus } from '#shared/cloud-sessions/protocol.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import type { CloudTaskItem } from '#shared/cloud-tasks/task-list.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { toCloudTaskError } from '../provider/provider-error.ts';
import type { CloudNotificationService } from './cloud-notification-service.ts';

export interface TaskNotice {
  taskId: string;
  title: string;
  reason: 'finished' | 'failed' | 'waiting';
}

export interface TaskNoticeOptions {
  notifications: Pick<CloudNotificationService, 'on' | 'watch'>;
  get: (taskId: string) => Promise<CloudTaskItem>;
  /** Says whether schedules will start tasks. Absent if the service has none. */
  hasSchedules?: () => Promise<boolean>;
  /** Tells the user about a task. */
  notify: (notice: TaskNotice) => void;
  log: CategoryLogger;
}

interface KnownTask {
  status: string;
  /** Absent until the task was read. */
  updatedAt?: string;
}

const reasons: Partial<Record<SessionStatus, TaskNotice['reason']>> = {
  idle: 'finished',
  error: 'failed',
  action_required: 'waiting',
};

/**
 * Finds out when a task ends or needs an answer, also while no window is open and if the connection was lost at that
 * moment. The connection stays open as long as there is something to expect.
 */
export class TaskNotices {
  readonly #options: TaskNoticeOptions;
  readonly #disposals: Dispose[];
  readonly #tasks = new Map<string, KnownTask>();
  /** The runs of a schedule begin without the user. */
  #hasSchedule = false;
  #stopWatching: Dispose | undefined;

  constructor(options: TaskNoticeOptions) {
    this.#options = options;
    const { on } = options.notifications;
    this.#disposals = [
      on('connected', () => {
        for (const [taskId, { status }] of this.#tasks) if (isOpen(status)) this.#check(taskId);
      }),
      on(SESSION_NOTIFICATION.status, ({ sessionId, sessionStatus: status, statusInfo }) => {
        if (isRunning(status)) this.expect(sessionId);
        else if (statusInfo === 'cancelled') this.#settle(sessionId, { status });
        else this.#check(sessionId);
      }),
    ];
  }

  /** Takes the tasks of a list, which may be older than what is known. */
  observe(tasks: readonly CloudTaskItem[]): void {
    for (const { ref, status, updatedAt = '', schedulerTaskId } of tasks) {
      this.#hasSchedule ||= schedulerTaskId !== undefined;
      const known = this.#tasks.get(ref.id);
      const isNews = !known || (known.updatedAt !== undefined && known.updatedAt < updatedAt);
      if (isOpen(status) && isNews) this.#tasks.set(ref.id, { status, updatedAt });
    }
    this.#follow();
  }

  /** Notes that a task runs. */
  expect(taskId: string): void {
    this.#settle(taskId, { status: 'running' });
  }

  /** Call it before the last window closes. The first run of a schedule may begin when no window is open. */
  async expectRuns(): Promise<void> {
    const { hasSchedules, log } = this.#options;
    try {
      this.#hasSchedule ||= (await hasSchedules?.()) ?? false;
      this.#follow();
    } catch (error) {
      log.warn('Failed to ask for schedules', { error: errorMessage(error) });
    }
  }

  clear(): void {
    this.#tasks.clear();
    this.#hasSchedule = false;
    this.#follow();
  }

  dispose(): void {
    disposeAll(this.#disposals);
    this.clear();
  }

  #check(taskId: string): void {
    this.#read(taskId).catch((error: unknown) => {
      // The next connection checks again.
      this.#options.log.warn('Failed to read a task', { taskId, error: errorMessage(error) });
    });
  }

  async #read(taskId: string): Promise<void> {
    const { get, notify } = this.#options;
    let task: CloudTaskItem;
    try {
      task = await get(taskId);
    } catch (error) {
      if (!hasErrorCode(toCloudTaskError(error), 'NOT_FOUND')) throw error;
      this.#tasks.delete(taskId);
      this.#follow();
      return;
    }
    const { title, status, updatedAt } = task;
    const known = this.#tasks.get(taskId);
    this.#settle(taskId, { status, updatedAt });
    const reason = reasons[status];
    const isKnown = known?.status === status && known.updatedAt === updatedAt;
    if (reason && !isKnown) notify({ taskId, title, reason });
  }

  #settle(taskId: string, task: KnownTask): void {
    this.#tasks.set(taskId, task);
    this.#follow();
  }

  #follow(): void {
    const isNeeded =
      this.#hasSchedule || [...this.#tasks.values()].some(({ status }) => isOpen(status));
    if (isNeeded) this.#stopWatching ??= this.#options.notifications.watch();
    else {
      this.#stopWatching?.();
      this.#stopWatching = undefined;
    }
  }
}

function isRunning(status: string): boolean {
  return status === 'starting' || status === 'running';
}

function isOpen(status: string): boolean {
  return isRunning(status) || status === 'action_required';
}
