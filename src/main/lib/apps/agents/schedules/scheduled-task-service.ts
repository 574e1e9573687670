import * as z from 'zod';
import { guardCurrentIdentity, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getCurrentSessionNamespace } from '#main/lib/data/chats/core/session-namespace.ts';
import { createRecordId } from '#main/lib/data/db/columns.ts';
import type { CronService } from '#main/lib/scheduled-tasks/cron-service.ts';
import type { CronScheduler } from '#main/lib/scheduled-tasks/engine/cron-scheduler.ts';
import { pauseOrphanedTasks } from '#main/lib/scheduled-tasks/pause-orphaned-tasks.ts';
import { type CronPayload, parseCronPayload } from '#main/lib/scheduled-tasks/payload.ts';
import type { TaskRow } from '#main/lib/scheduled-tasks/task-repository.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AppManifest } from '#shared/apps/manifest.ts';
import { parseJson } from '#shared/json.ts';
import { computeNextRunAt, isSameSchedule } from '#shared/scheduled-tasks/occurrences.ts';
import type { Schedule } from '#shared/scheduled-tasks/schedule.ts';
import type {
  AppScheduledRun,
  AppScheduledTask,
  ScheduledTaskService,
  TaskCaller,
} from '../../capabilities/session-capabilities.ts';
import type { AppAgentDatabaseManager } from '../database/database-manager.ts';
import { type ConfirmSchedules, type PlannedAppTask, ScheduleConsent } from './schedule-consent.ts';
import { RunHistory } from './run-history.ts';
import { validateAppSchedule } from './validate-schedule.ts';

const maxPageSize = 100;

const name = z.string().trim().min(1).max(200);
const execution = z.object({
  kind: z.literal('appAgent'),
  sessionKind: z.literal('agentDock'),
  input: z.string().trim().min(1),
});
const creationSchema = z.strictObject({ name, schedule: z.unknown(), execution });
const revisedSchema = z.object({ taskId: z.string(), expectedRevision: z.int() });
const updateSchema = revisedSchema.extend({
  name: name.optional(),
  schedule: z.unknown().optional(),
  execution: execution.optional(),
});
const switchSchema = revisedSchema.extend({ enabled: z.boolean() });
const pageSchema = z.object({
  limit: z.int().min(1).max(maxPageSize).default(20),
  offset: z.int().min(0).default(0),
});
const runPageSchema = pageSchema.extend({ taskId: z.string() });
const runSchema = z.object({ taskId: z.string(), runId: z.string() });

interface Deps {
  /** Its first use starts the scheduler. */
  readonly getScheduledTasks: () => {
    readonly cronScheduler: Pick<CronScheduler, 'started' | 'tasks' | 'persistNewScheduledTask'>;
    readonly cronService: Pick<CronService, 'revise' | 'toggleEnabled' | 'deleteTask' | 'runNow'>;
  };
  readonly databases: Pick<AppAgentDatabaseManager, 'forApp'>;
  readonly findInstalled: (
    appId: string,
  ) => { readonly manifest: Pick<AppManifest, 'name' | 'displayName' | 'permissions'> } | undefined;
  readonly confirmSchedules: ConfirmSchedules;
  readonly now?: () => number;
}

type IsAvailable = (appId: string, installationId: string) => boolean;

/** The tasks that one call of an application may see. */
interface TaskScope {
  readonly owns: (task: TaskRow) => boolean;
  /** Throws `CAPABILITY_REVOKED` once another identity is active. */
  readonly check: () => void;
}

/**
 * Lets applications have their agents work at set times. Their tasks are ordinary scheduled tasks, which the user sees,
 * pauses and deletes like any other.
 */
export class AppScheduledTaskService implements ScheduledTaskService {
  readonly #deps: Deps;
  readonly #now: () => number;
  readonly #runs: RunHistory;
  readonly #consent: ScheduleConsent;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#consent = new ScheduleConsent(deps.confirmSchedules);
    this.#now = deps.now ?? Date.now;
    this.#runs = new RunHistory(deps.databases);
  }

  scope({ appId, installationId, assertCurrent }: TaskCaller): TaskScope {
    assertCurrent();
    const identity = hashAppIdentity();
    const assertIdentity = guardCurrentIdentity();
    const sessionNamespace = getCurrentSessionNamespace();
    return {
      owns(task) {
        const { application } = parseCronPayload(task.payload) ?? {};
        return (
          application?.appId === appId &&
          application.installationId === installationId &&
          task.sessionNamespace === sessionNamespace
        );
      },
      check() {
        assertCurrent();
        try {
          assertIdentity();
          if (hashAppIdentity() === identity) return;
        } catch {
          // Reported below.
        }
        const message = 'Scheduled task identity changed';
        throw new AgentCapabilityError('CAPABILITY_REVOKED', message);
      },
    };
  }

  /** Stores a task. Unless another one of the application does the same at the same times, the user has to agree. */
  async create(request: unknown, caller: TaskCaller): Promise<AppScheduledTask> {
    const { schedule: requested, ...task } = readInput(creationSchema, request);
    const scope = this.scope(caller);
    const planned = validateAppSchedule(requested, this.#now());
    const application = this.#describe(caller);
    const work = { name: task.name, schedule: planned, input: task.execution.input };
    await this.#requireAgreement(application, work, scope);
    scope.check();
    // The user may have taken longer than the schedule.
    const schedule = validateAppSchedule(requested, this.#now());
    const id = createRecordId();
    this.#deps.getScheduledTasks().cronScheduler.persistNewScheduledTask({
      id,
      name: task.name,
      sessionNamespace: getCurrentSessionNamespace(),
      schedule: JSON.stringify(schedule),
      nextRunAt: computeNextRunAt(schedule, this.#now()),
      payload: toPayload(task.execution.input, application),
    });
    this.#consent.useUp(caller.installationId);
    return this.get(id, caller);
  }

  /** Returns a task, also after it was deleted. */
  get(taskId: string, caller: TaskCaller): AppScheduledTask {
    return toRecord(this.#require(taskId, this.scope(caller)));
  }

  /** Lists the tasks that are not deleted, newest first. */
  list(page: unknown, caller: TaskCaller): { data: AppScheduledTask[]; total: number } {
    const { limit, offset } = readInput(pageSchema, page ?? {});
    const tasks = this.#listOwn(this.scope(caller)).toSorted(
      (a, b) => Number(b.createdAt) - Number(a.createdAt) || (a.id < b.id ? 1 : -1),
    );
    return { data: tasks.slice(offset, offset + limit).map(toRecord), total: tasks.length };
  }

  /** Changes a task. The user has to agree to other instructions and times, as to those of a new one. */
  async update(request: unknown, caller: TaskCaller): Promise<AppScheduledTask> {
    const change = readInput(updateSchema, request);
    const isSameTime = change.schedule === undefined;
    if (isSameTime && !change.name && !change.execution) {
      throw new AgentCapabilityError('INVALID_INPUT', 'No task fields were provided');
    }
    const scope = this.scope(caller);
    const readSchedule = () =>
      isSameTime ? undefined : validateAppSchedule(change.schedule, this.#now());
    const known = this.#requireRevision(change, scope);
    const work = {
      name: change.name ?? known.name,
      schedule: readSchedule() ?? (parseJson(known.schedule) as Schedule),
      input: change.execution?.input ?? parseCronPayload(known.payload)!.message,
    };
    if (!doesSame(known, work)) {
      await this.#requireAgreement(this.#describe(caller), work, scope);
      this.#consent.useUp(caller.installationId);
      scope.check();
    }
    const now = this.#now();
    const schedule = readSchedule();
    const task = this.#requireRevision(change, scope);
    const payload = parseCronPayload(task.payload)!;
    const application = isPausedByApplication(task) ? withPause(task) : payload.application!;
    const { cronService } = this.#deps.getScheduledTasks();
    cronService.revise(task, {
      ...(change.name && { name: change.name }),
      // An interval that stays the same keeps its next run.
      ...(schedule &&
        !isSameSchedule(task.schedule, schedule) && {
          schedule: JSON.stringify(schedule),
          nextRunAt: task.enabled ? computeNextRunAt(schedule, now) : null,
        }),
      payload: change.execution
        ? toPayload(change.execution.input, application)
        : JSON.stringify({ ...payload, application }),
    });
    return this.get(task.id, caller);
  }

  /** Pauses or resumes a task. Throws `PERMISSION_DENIED` rather than resume what the user has paused. */
  setEnabled(request: unknown, caller: TaskCaller): AppScheduledTask {
    const { enabled, ...revised } = readInput(switchSchema, request);
    const task = this.#requireRevision(revised, this.scope(caller));
    const { cronService } = this.#deps.getScheduledTasks();
    if (enabled) {
      validateAppSchedule(parseJson(task.schedule), this.#now());
      if (!task.enabled && !isPausedByApplication(task)) {
        const message = 'The user has paused the task, and only the user can resume it';
        throw new AgentCapabilityError('PERMISSION_DENIED', message);
      }
      cronService.toggleEnabled(task.id, true);
    } else if (task.enabled) {
      const payload = { ...parseCronPayload(task.payload), application: withPause(task) };
      const changes = { enabled: false, nextRunAt: null, payload: JSON.stringify(payload) };
      cronService.revise(task, changes);
    }
    return this.get(task.id, caller);
  }

  /** Deletes a task. It can still be read, with its runs. */
  delete(request: unknown, caller: TaskCaller): AppScheduledTask {
    const revised = readInput(revisedSchema, request);
    const task = this.#requireRevision(revised, this.scope(caller));
    if (task.activeRunId !== null) {
      const message = 'Wait for the current execution before deleting this task';
      throw new AgentCapabilityError('TASK_RUNNING', message);
    }
    this.#deps.getScheduledTasks().cronService.deleteTask(task.id);
    return this.get(task.id, caller);
  }

  /** Starts a run outside the schedule and returns it. */
  runNow(taskId: string, caller: TaskCaller): AppScheduledRun {
    this.#require(taskId, this.scope(caller));
    const runId = createRecordId();
    const { cronService } = this.#deps.getScheduledTasks();
    const result = cronService.runNow(taskId, 'manual', { runId });
    if (result.success) return this.runGet({ taskId, runId }, caller);
    if (result.reason === 'task_running') {
      throw new AgentCapabilityError('TASK_RUNNING', 'The task is running already');
    }
    throw taskNotFound();
  }

  /** Lists the runs of a task, newest first, with the occurrences that were missed. */
  runsList(request: unknown, caller: TaskCaller): { data: AppScheduledRun[]; total: number } {
    const page = readInput(runPageSchema, request);
    this.#require(page.taskId, this.scope(caller));
    return this.#runs.list(page, caller.appId);
  }

  runGet(request: unknown, caller: TaskCaller): AppScheduledRun {
    const wanted = readInput(runSchema, request);
    this.#require(wanted.taskId, this.scope(caller));
    return this.#runs.get(wanted, caller.appId);
  }

  /** Pauses the tasks of applications that were removed or switched off. The user can resume them afterwards. */
  async pauseUnavailable(isAvailable: IsAvailable): Promise<void> {
    await pauseOrphanedTasks(this.#deps.getScheduledTasks, (payload) => {
      const { application } = payload;
      const isGone = application && !isAvailable(application.appId, application.installationId);
      return isGone ? payload : undefined;
    });
  }

  #describe({ appId, installationId }: TaskCaller): NonNullable<CronPayload['application']> {
    const manifest = this.#deps.findInstalled(appId)?.manifest;
    if (!manifest?.permissions.includes('scheduledTasks.manage')) {
      const message = 'The manifest does not ask for the permission "scheduledTasks.manage"';
      throw new AgentCapabilityError('PERMISSION_DENIED', message);
    }
    const { displayName } = manifest;
    return { appId, installationId, name: manifest.name, ...(displayName && { displayName }) };
  }

  /** Asks the user, unless another task of the application does the same at the same times. */
  async #requireAgreement(
    application: NonNullable<CronPayload['application']>,
    task: PlannedAppTask,
    scope: TaskScope,
  ): Promise<void> {
    const isAgreed = (known: TaskRow): boolean =>
      (known.enabled || isPausedByApplication(known)) && doesSame(known, task);
    if (!this.#listOwn(scope).some(isAgreed)) await this.#consent.require(application, task);
  }

  #listOwn({ owns }: TaskScope): TaskRow[] {
    return this.#deps.getScheduledTasks().cronScheduler.tasks.listAll().filter(owns);
  }

  #require(taskId: string, { owns }: TaskScope): TaskRow {
    const { tasks } = this.#deps.getScheduledTasks().cronScheduler;
    const task = tasks.findIncludingDeleted(taskId);
    if (task && owns(task)) return task;
    throw taskNotFound();
  }

  #requireRevision(
    { taskId, expectedRevision }: z.infer<typeof revisedSchema>,
    scope: TaskScope,
  ): TaskRow {
    const task = this.#require(taskId, scope);
    if (task.deletedAt) throw taskNotFound();
    if (task.taskRevision === expectedRevision) return task;
    throw new AgentCapabilityError('REVISION_CONFLICT', 'The task has changed');
  }
}

/** Returns a text that changes with the signed-in identity and the app mode. Throws if nobody is signed in. */
export function hashAppIdentity(): string {
  try {
    const { identityKey } = requireChatIdentityScope();
    return sha256Hex(JSON.stringify([identityKey, getCurrentSessionNamespace()]));
  } catch (cause) {
    throw new Error('Authenticated application identity is unavailable', { cause });
  }
}

function doesSame(task: TaskRow, { schedule, input }: PlannedAppTask): boolean {
  return (
    isSameSchedule(task.schedule, schedule) && parseCronPayload(task.payload)?.message === input
  );
}

function isPausedByApplication({ payload, enabled, taskRevision }: TaskRow): boolean {
  return !enabled && parseCronPayload(payload)?.application?.pausedRevision === taskRevision;
}

/** Returns the application of a task with the note that it has paused the next revision. */
function withPause({ payload, taskRevision }: TaskRow): NonNullable<CronPayload['application']> {
  return { ...parseCronPayload(payload)!.application!, pausedRevision: taskRevision + 1 };
}

function toPayload(message: string, application: NonNullable<CronPayload['application']>): string {
  return JSON.stringify({ kind: 'agentTurn', message, application });
}

function toRecord(task: TaskRow): AppScheduledTask {
  const { id, name: taskName, taskRevision: revision, enabled, nextRunAt, deletedAt } = task;
  const input = parseCronPayload(task.payload)?.message ?? '';
  return {
    id,
    name: taskName,
    revision,
    enabled,
    nextRunAt,
    schedule: parseJson(task.schedule),
    execution: { kind: 'appAgent', sessionKind: 'agentDock', input },
    deletedAt: deletedAt?.getTime() ?? null,
    createdAt: task.createdAt?.getTime() ?? 0,
    updatedAt: task.updatedAt?.getTime() ?? 0,
  };
}

function readInput<Schema extends z.ZodType>(schema: Schema, value: unknown): z.output<Schema> {
  const { data, error } = schema.safeParse(value);
  if (error) throw new AgentCapabilityError('INVALID_INPUT', z.prettifyError(error));
  return data as z.output<Schema>;
}

function taskNotFound(): AgentCapabilityError {
  return new AgentCapabilityError('TASK_NOT_FOUND', 'Application task was not found');
}
