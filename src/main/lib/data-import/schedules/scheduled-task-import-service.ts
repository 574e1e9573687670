import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import {
  getCurrentSessionNamespace,
  withSessionNamespace,
} from '#main/lib/data/chats/core/session-namespace.ts';
import { createRecordId } from '#main/lib/data/db/columns.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import type {
  DataImportEntry,
  DataImportRecordRepository,
} from '#main/lib/data/imports/import-records.ts';
import { bringProject } from '#main/lib/data/imports/imported-projects.ts';
import { taskRunLogs } from '#main/lib/data/scheduled-tasks/schema.ts';
import { IdentityCronRepository } from '#main/lib/scheduled-tasks/task-repository.ts';
import { cutText } from '#shared/cut-text.ts';
import { computeNextRunAt, findScheduleProblem } from '#shared/scheduled-tasks/occurrences.ts';
import type {
  ImportedScheduledRun,
  ImportedScheduledTask,
  ImportSchedulesRequest,
  ScheduledTaskImport,
} from '../workflow/types.ts';
import { connectSchedule, hasDashboard } from '../workflow/dashboards.ts';
import { assertScheduledTaskDefinition, ScheduledTaskImportItemError } from './definition.ts';
import { collectScheduledTaskRecoveryEvidence, findDefinitionForRecovery } from './recovery.ts';

type Evidence = ReturnType<typeof collectScheduledTaskRecoveryEvidence>;

const runsPerStep = 200;
/** The form for schedules accepts no longer texts. */
const maxLength = { name: 200, description: 2000 };

/** Writes the schedules of a source and their runs. Each comes with its import record, so repeating an import adds none. */
export class ScheduledTaskImportService implements ScheduledTaskImport {
  readonly #records: DataImportRecordRepository;
  readonly #onEnabled: (taskId: string) => void;

  /** `onEnabled` is told each schedule that is on, once it is stored. */
  constructor(records: DataImportRecordRepository, onEnabled: (taskId: string) => void) {
    this.#records = records;
    this.#onEnabled = onEnabled;
  }

  async importSchedules(request: ImportSchedulesRequest): Promise<void> {
    const { tasks, runs, counts, addIssue, checkpoint } = request;
    const repository = new IdentityCronRepository(getDatabase(), requireChatIdentityScope());
    const targetIds = new Map<string, string>();
    const missing: ImportedScheduledTask[] = [];
    for (const task of tasks) {
      const record = this.#records.get(toEntry(request, 'scheduled_task', task.sourceKey));
      const isImported =
        record?.state === 'committed' && repository.findIncludingDeleted(record.targetId);
      if (isImported) targetIds.set(task.sourceKey, record.targetId);
      else missing.push(task);
    }
    const evidence = missing.length > 0 ? await this.#collectEvidence(request) : new Map();
    for (const task of missing) {
      try {
        const known = findDefinitionForRecovery(repository, evidence.get(task.sourceKey) ?? []);
        targetIds.set(task.sourceKey, await this.#write(repository, request, task, known));
        if (!known) counts.scheduledTasks += 1;
      } catch (error) {
        if (!(error instanceof ScheduledTaskImportItemError)) throw error;
        addIssue({ code: 'SCHEDULE_DAMAGED', item: task.name, reason: error.message });
      }
      await checkpoint();
    }
    for (const slice of slices(runs)) {
      counts.scheduledRuns += this.#writeRuns(repository, request, slice, targetIds);
      await checkpoint();
    }
  }

  async #collectEvidence({
    sourceInstance,
    runs,
    checkpoint,
  }: ImportSchedulesRequest): Promise<Evidence> {
    const evidence: Evidence = new Map();
    for (const slice of slices(runs)) {
      const found = collectScheduledTaskRecoveryEvidence(this.#records, sourceInstance, slice);
      for (const [key, entries] of found) {
        evidence.set(key, [...(evidence.get(key) ?? []), ...entries]);
      }
      await checkpoint();
    }
    return evidence;
  }

  /** Writes the schedule, unless an earlier import has, and its record. Returns its id. */
  async #write(
    repository: IdentityCronRepository,
    request: ImportSchedulesRequest,
    task: ImportedScheduledTask,
    knownId?: string,
  ): Promise<string> {
    const entry = toEntry(request, 'scheduled_task', task.sourceKey);
    const row = knownId === undefined ? await this.#toRow(request, task) : undefined;
    const id = knownId ?? createRecordId();
    repository.transaction(() => {
      if (row) repository.insert({ id, ...row });
      const record = this.#records.get(entry);
      if (record) this.#records.prepareRebind(entry, record)(id);
      else this.#record(entry, id);
    });
    if (row?.enabled) this.#onEnabled(id);
    if (row?.enabled && task.dashboardId) await connectSchedule(task.dashboardId, id);
    return id;
  }

  #writeRuns(
    repository: IdentityCronRepository,
    request: ImportSchedulesRequest,
    runs: readonly ImportedScheduledRun[],
    targetIds: ReadonlyMap<string, string>,
  ): number {
    const entries = runs.map(({ sourceKey: sourceId }) => ({
      entityType: 'scheduled_run',
      sourceId,
    }));
    const known = new Set(
      this.#records
        .findBySourceIdentities(request.sourceInstance, 'tasks', entries)
        .map(({ sourceId }) => sourceId),
    );
    const missing = runs.flatMap((run) => {
      const taskId = targetIds.get(run.taskSourceKey);
      return taskId === undefined || known.has(run.sourceKey) ? [] : [{ run, taskId }];
    });
    repository.transaction(() => {
      for (const { run, taskId } of missing) {
        const { chatSourceKey, subChatSourceKey } = run;
        const { scheduledAt, runAt, missedCount, durationMs, status, error } = run;
        const id = createRecordId();
        const { chat, subChat } = request.targets;
        const row = {
          id,
          taskId,
          chatId: (chatSourceKey !== null && chat(chatSourceKey)) || null,
          subChatId: (subChatSourceKey !== null && subChat(subChatSourceKey)) || null,
          trigger: run.trigger === 'manual' ? ('manual' as const) : ('scheduled' as const),
        };
        getDatabase()
          .insert(taskRunLogs)
          .values({ ...row, scheduledAt, runAt, missedCount, durationMs, status, error })
          .run();
        this.#record(toEntry(request, 'scheduled_run', run.sourceKey), id);
      }
    });
    return missing.length;
  }

  /**
   * The model is left to the user's default, and the runs ask for permissions, because what the source's user agreed to there
   * does not count here.
   */
  async #toRow(request: ImportSchedulesRequest, task: ImportedScheduledTask) {
    const { targets, addIssue, sourceInstance } = request;
    const { dashboardId } = task;
    const { name, description, deleteAfterRun, missedRunPolicy, deletedAt, localProject } = task;
    const definition = assertScheduledTaskDefinition(task.schedule, task.payload);
    const { schedule, message, images } = definition;
    const now = Date.now();
    const isSilent = message.trim() === '';
    const problem = findScheduleProblem(schedule, now);
    const isWorkless = dashboardId !== undefined && !(await hasDashboard(dashboardId));
    const isReady = !isSilent && !problem && !isWorkless;
    const enabled = task.enabled && deletedAt === null && isReady;
    if (task.enabled && isSilent) addIssue({ code: 'SCHEDULE_PROMPT_EMPTY', item: name });
    if (task.enabled && isWorkless) addIssue({ code: 'SCHEDULE_DASHBOARD_MISSING', item: name });
    // One whose time has passed has done its work.
    if (task.enabled && problem && problem !== 'never') {
      addIssue({ code: 'SCHEDULE_INVALID', item: name });
    }
    const workspace = await targets.workspace(task.workspaceSourceKey);
    const { sourceChatSourceKey, sourceSubChatSourceKey } = task;
    const { sessionNamespace = getCurrentSessionNamespace() } = task;
    const localProjectId = withSessionNamespace(
      sessionNamespace,
      () => localProject && bringProject(localProject, this.#records, sourceInstance),
    );
    return {
      sessionNamespace,
      localProjectId,
      name: cutText(name, maxLength.name),
      description: cutText(description ?? '', maxLength.description),
      schedule: JSON.stringify(schedule),
      payload: JSON.stringify({ kind: 'agentTurn', message, images, cwd: workspace.path }),
      enabled,
      nextRunAt: enabled ? computeNextRunAt(schedule, now) : null,
      deleteAfterRun,
      missedRunPolicy,
      projectId: workspace.projectId,
      sourceChatId: (sourceChatSourceKey && targets.chat(sourceChatSourceKey)) || null,
      sourceSubChatId: (sourceSubChatSourceKey && targets.subChat(sourceSubChatSourceKey)) || null,
      createdAt: new Date(task.createdAt),
      updatedAt: new Date(task.updatedAt),
      deletedAt: deletedAt === null ? null : new Date(deletedAt),
    };
  }

  #record(entry: DataImportEntry, targetId: string): void {
    this.#records.plan(entry, targetId);
    this.#records.commit(entry);
  }
}

function toEntry(
  { sourceInstance }: Pick<ImportSchedulesRequest, 'sourceInstance'>,
  entityType: 'scheduled_task' | 'scheduled_run',
  sourceId: string,
): DataImportEntry {
  return { sourceInstance, capability: 'tasks', entityType, sourceId };
}

/** Yields the runs in groups that are written without delaying windows. */
function* slices(runs: Iterable<ImportedScheduledRun>): Generator<ImportedScheduledRun[]> {
  let slice: ImportedScheduledRun[] = [];
  for (const run of runs) {
    slice.push(run);
    if (slice.length < runsPerStep) continue;
    yield slice;
    slice = [];
  }
  if (slice.length > 0) yield slice;
}
