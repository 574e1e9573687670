import {
  getCurrentSessionNamespace,
  withSessionNamespace,
} from '#main/lib/data/chats/core/session-namespace.ts';
import { createRecordId } from '#main/lib/data/db/columns.ts';
import { deleteLocalProject } from '#main/lib/data/projects/local-projects.ts';
import type { ChatAccount } from '#main/lib/task-tools/delegation.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  computeNextRunAt,
  findScheduleProblem,
  isSameSchedule,
} from '#shared/scheduled-tasks/occurrences.ts';
import type {
  RunNowResult,
  RunRow,
  RunTrigger,
  ScheduledTask,
  UserTaskDefinition,
} from '#shared/scheduled-tasks/records.ts';
import { parseSchedule, type Schedule } from '#shared/scheduled-tasks/schedule.ts';
import { CRON_EVENTS } from '#shared/tracking-events/cron.ts';
import type { AgreedAccessSeal } from './agreed-access.ts';
import type { CronScheduler } from './engine/cron-scheduler.ts';
import type { RunOptions } from './engine/task-runs.ts';
import { resolveCronExecutionTarget } from './execution-target.ts';
import { type CronModels, normalizeBase64Data, parseCronPayload } from './payload.ts';
import { getExecutionConversations, listRunLogs, listScheduledTasks } from './run-logs.ts';
import type { TaskRow } from './task-repository.ts';

interface Deps {
  scheduler: CronScheduler;
  models: Pick<CronModels, 'bindCronPayloadModelExecution'>;
  getPreferredModel: () => string | undefined;
  access: AgreedAccessSeal;
  /** Returns the account on a chat platform for which the running code works, if any. */
  findChatAccount: () => ChatAccount | undefined;
  conversations: {
    isRunning: (subChatId: string) => boolean;
    stop: (subChatId: string) => Promise<unknown>;
    archive: (chatIds: string[]) => unknown;
  };
  track: (event: { event_type: string; [field: string]: unknown }) => void;
  now: () => number;
  log: CategoryLogger;
}

type ArchiveResult =
  | { status: 'requires-running-confirmation'; runningChatIds: string[] }
  | ({ status: 'archived' | 'partial' } & Record<
      `${'archived' | 'retained' | 'failed'}ChatIds`,
      string[]
    >);

const runNowRefusals = {
  busy: ['task_running', 'Rejected cron runNow because task is already running'],
  not_found: ['task_not_found', 'Rejected cron runNow because task is not found'],
  mode_policy_rejected: ['mode_policy_rejected', 'Rejected cron runNow by app mode policy'],
} as const;

/** Offers the operations on the scheduled tasks of the current identity and app mode. */
export class CronService {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Lets tasks run only in their own app mode, because a run takes its prompt and tools from the active one. */
  registerModeAdmission(): void {
    this.#deps.scheduler.setModeAdmission(
      (namespace) => namespace === getCurrentSessionNamespace(),
    );
  }

  unregisterModeAdmission(): void {
    this.#deps.scheduler.setModeAdmission(undefined);
  }

  listTasks(taskId?: string): ScheduledTask[] {
    return listScheduledTasks(taskId, this.#deps.access.open);
  }

  getTask(taskId: string): ScheduledTask {
    const [task] = this.listTasks(taskId);
    if (!task) throw taskNotFound();
    return task;
  }

  async createTask(
    definition: UserTaskDefinition,
    {
      sessionNamespace = getCurrentSessionNamespace(),
      ...source
    }: Partial<Pick<TaskRow, 'sourceChatId' | 'sourceSubChatId' | 'sessionNamespace'>> = {},
  ): Promise<ScheduledTask> {
    const id = createRecordId();
    const columns = await this.#toColumns({ id, sessionNamespace }, definition);
    const plan = this.#plan(definition.schedule);
    this.#deps.scheduler.persistNewScheduledTask({
      id,
      sessionNamespace,
      ...source,
      ...columns,
      ...plan,
    });
    this.#track(CRON_EVENTS.TASK_CREATE, id, { frequency: definition.schedule.kind });
    return withSessionNamespace(sessionNamespace, () => this.getTask(id));
  }

  /** Throws what `createTask` would throw because of the time or the folder. */
  async checkDefinition(
    { schedule, payload, localProjectId = null }: UserTaskDefinition,
    sessionNamespace = getCurrentSessionNamespace(),
  ): Promise<void> {
    this.#plan(schedule);
    const placement = { localProjectId, projectId: null, cwd: payload.cwd };
    await resolveCronExecutionTarget(placement, sessionNamespace);
  }

  /** Throws `CRON_TASK_CHANGED` if the task is no longer at `expectedRevision`. */
  async updateTask(
    id: string,
    definition: UserTaskDefinition,
    expectedRevision?: number,
    sessionNamespace = getCurrentSessionNamespace(),
  ): Promise<ScheduledTask> {
    const task = this.#require(id, sessionNamespace);
    const columns = await this.#toColumns(task, definition, task);
    // An unchanged schedule keeps its next run, so that an edit does not shift an interval.
    const plan = isSameSchedule(task.schedule, definition.schedule)
      ? {}
      : this.#plan(definition.schedule);
    const changes = { ...columns, ...plan, ...(!task.enabled && { nextRunAt: null }) };
    this.revise({ id, taskRevision: expectedRevision ?? task.taskRevision }, changes);
    this.#track(CRON_EVENTS.TASK_UPDATE, id, { frequency: definition.schedule.kind });
    return withSessionNamespace(sessionNamespace, () => this.getTask(id));
  }

  /**
   * Pauses or resumes a task. Occurrences that fall into a pause are not owed. Throws `CRON_PAYLOAD_INVALID` rather than
   * resume a task without instructions.
   */
  toggleEnabled(id: string, enabled: boolean, namespace?: string): ScheduledTask {
    const task = this.#require(id, namespace);
    if (task.enabled !== enabled) {
      if (enabled) assertInstructed(task);
      const nextRunAt = enabled ? this.#plan(parseSchedule(task.schedule)).nextRunAt : null;
      this.revise(task, { enabled, nextRunAt, ...(enabled && { payload: this.#adopt(task) }) });
      this.#track(CRON_EVENTS.TOGGLE_ENABLED, id, {
        action: enabled ? 'enable' : 'disable',
        frequency: parseSchedule(task.schedule)?.kind ?? '',
      });
    }
    return this.getTask(id);
  }

  /** Deletes a task. The conversations of its runs stay. */
  deleteTask(id: string): void {
    const deletedAt = new Date(this.#deps.now());
    this.revise(this.#require(id), { deletedAt, enabled: false, nextRunAt: null });
    this.#track(CRON_EVENTS.TASK_DELETE, id);
  }

  /** Deletes a project. Its tasks go on in their folders, and may do what the user has agreed to. */
  deleteProject(projectId: string): void {
    const { scheduler, access } = this.#deps;
    const { tasks } = scheduler;
    tasks.transaction(() => {
      const members = tasks.listAll().filter((task) => task.localProjectId === projectId);
      const agreed = members.flatMap((task) => {
        const known = access.open(task);
        return known ? [{ id: task.id, known }] : [];
      });
      deleteLocalProject(projectId);
      for (const { id, known } of agreed) {
        const task = tasks.find(id)!;
        tasks.replacePayload(task, access.seal(task, known));
      }
    });
  }

  /** Starts a run outside the schedule. Throws `CRON_PAYLOAD_INVALID` if the task has no instructions. */
  runNow(taskId: string, trigger: RunTrigger = 'manual', options: RunOptions = {}): RunNowResult {
    const { scheduler, log } = this.#deps;
    log.info('Running cron task now', { taskId, trigger });
    const task = scheduler.tasks.find(taskId);
    if (task && task.sessionNamespace !== getCurrentSessionNamespace()) {
      log.warn('Rejected cron runNow because task belongs to another app mode', { taskId });
      return { success: false, reason: 'task_not_found' };
    }
    if (task) assertInstructed(task);
    const { status } = scheduler.runTaskNow(taskId, trigger, options);
    if (status === 'started') {
      this.#track(CRON_EVENTS.RUN_NOW, taskId);
      return { success: true };
    }
    const [reason, message] = runNowRefusals[status];
    log.warn(message, { taskId });
    return { success: false, reason };
  }

  suspendTasksForNamespace(namespace: string): { suspended: number } {
    return { suspended: this.#deps.scheduler.suspendIdentityTasksForNamespace(namespace).length };
  }

  getRunLogs(taskId: string, limit: number, offset: number): RunRow[] {
    if (!this.#deps.scheduler.tasks.findIncludingDeleted(taskId)) throw taskNotFound();
    return listRunLogs({ taskId, limit, offset });
  }

  /** Archives the conversations of a task's runs. `runningPolicy` says what happens to those that still run. */
  async archiveExecutions(request: {
    taskId: string;
    runningPolicy: 'reject' | 'stop' | 'finished-only';
  }): Promise<ArchiveResult> {
    const { scheduler, conversations, log } = this.#deps;
    const { taskId, runningPolicy } = request;
    const task = scheduler.tasks.findIncludingDeleted(taskId);
    if (task?.sessionNamespace !== getCurrentSessionNamespace()) throw taskNotFound();
    const all = getExecutionConversations(taskId);
    const getRunning = () =>
      all.filter(({ subChatId }) => subChatId && conversations.isRunning(subChatId));
    const running = getRunning();
    if (runningPolicy === 'reject' && running.length > 0) {
      const runningChatIds = running.map(({ chatId }) => chatId);
      return { status: 'requires-running-confirmation', runningChatIds };
    }
    if (runningPolicy === 'stop')
      await Promise.all(running.map(({ subChatId }) => this.#stop(subChatId!)));
    const retainedChatIds = getRunning().map(({ chatId }) => chatId);
    const archivedChatIds = all
      .map(({ chatId }) => chatId)
      .filter((id) => !retainedChatIds.includes(id));
    if (archivedChatIds.length > 0) conversations.archive(archivedChatIds);
    log.info('Archived cron execution conversations', {
      ...request,
      archivedChatIds,
      retainedChatIds,
    });
    const failedChatIds = runningPolicy === 'stop' ? retainedChatIds : [];
    const status = failedChatIds.length > 0 ? 'partial' : 'archived';
    return { status, archivedChatIds, retainedChatIds, failedChatIds };
  }

  async #stop(subChatId: string): Promise<void> {
    try {
      await this.#deps.conversations.stop(subChatId);
    } catch (error) {
      this.#deps.log.warn('Failed to stop a scheduled run', {
        subChatId,
        error: errorMessage(error),
      });
    }
  }

  async #toColumns(
    { id, sessionNamespace }: Pick<TaskRow, 'id' | 'sessionNamespace'>,
    definition: UserTaskDefinition,
    previous?: TaskRow,
  ) {
    const { models, getPreferredModel, access } = this.#deps;
    const { name, description, deleteAfterRun, localProjectId = null, agreedAccess } = definition;
    const { cwd, images, model } = definition.payload;
    const stored = previous && parseCronPayload(previous.payload);
    const checked = images?.map((image, index) => ({
      ...image,
      base64Data: normalizeBase64Data(image.base64Data, index),
    }));
    const modelDisplayName =
      model && model !== stored?.model ? undefined : stored?.modelDisplayName;
    const payload = await models.bindCronPayloadModelExecution(
      {
        ...stored,
        ...definition.payload,
        cwd,
        modelDisplayName,
        images: checked ?? stored?.images,
        agreedAccess: agreedAccess === null ? undefined : stored?.agreedAccess,
        chatAccount: this.#deps.findChatAccount(),
      },
      {
        fallbackModel: stored?.model ?? getPreferredModel(),
        preservedRoute: stored?.modelExecutionRouteV2,
      },
    );
    const placement = { localProjectId, projectId: null, cwd };
    const { projectId } = await resolveCronExecutionTarget(placement, sessionNamespace);
    const placed = { localProjectId, projectId, payload: JSON.stringify(payload) };
    const agreed = { id, sessionNamespace, ...placed };
    return {
      name,
      description,
      deleteAfterRun,
      ...placed,
      ...(agreedAccess && { payload: access.seal(agreed, agreedAccess) }),
    };
  }

  /** Throws `CRON_SCHEDULE_INVALID`, with the problem as its reason, unless the schedule has a next run. */
  #plan(schedule: Schedule | undefined): Pick<TaskRow, 'schedule' | 'nextRunAt'> {
    const now = this.#deps.now();
    const reason = schedule ? findScheduleProblem(schedule, now) : 'expression';
    if (!schedule || reason) throw new CodedError('CRON_SCHEDULE_INVALID', { details: { reason } });
    return { schedule: JSON.stringify(schedule), nextRunAt: computeNextRunAt(schedule, now) };
  }

  /** Changes a task and what is planned for it. Throws `CRON_TASK_CHANGED` if the task is no longer at the revision. */
  revise(task: Pick<TaskRow, 'id' | 'taskRevision'>, changes: Partial<TaskRow>): void {
    const { scheduler } = this.#deps;
    scheduler.tasks.transaction(() => {
      if (!scheduler.tasks.revise(task, changes)) throw new CodedError('CRON_TASK_CHANGED');
      if (changes.nextRunAt !== undefined) scheduler.removeTask(task.id);
      scheduler.addTask(task.id);
    });
  }

  #require(id: string, namespace = getCurrentSessionNamespace()): TaskRow {
    const task = this.#deps.scheduler.tasks.find(id);
    if (task?.sessionNamespace !== namespace) throw taskNotFound();
    return task;
  }

  /** Returns the payload of a task that whoever is calling resumes. */
  #adopt({ payload }: TaskRow): string {
    const stored = parseCronPayload(payload);
    return stored
      ? JSON.stringify({ ...stored, chatAccount: this.#deps.findChatAccount() })
      : payload;
  }

  #track(eventType: string, taskId: string, fields: Record<string, unknown> = {}): void {
    this.#deps.track({ event_type: eventType, task_id: taskId, ...fields });
  }
}

/** An import can bring a task without instructions. The user has to add them first. */
function assertInstructed({ payload }: TaskRow): void {
  if (parseCronPayload(payload)?.message.trim() === '')
    throw new CodedError('CRON_PAYLOAD_INVALID');
}

function taskNotFound(): CodedError {
  return new CodedError('CRON_TASK_NOT_FOUND', { message: 'Task not found' });
}
