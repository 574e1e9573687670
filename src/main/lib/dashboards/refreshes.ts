import { guardCurrentIdentity } from '#main/auth/identity/scope.ts';
import { getSubChatSessionInfo } from '#main/lib/data/session-history/sub-chat-session-info.ts';
import { t } from '#main/lib/desktop/language.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { hasErrorCode } from '#shared/errors.ts';
import type { DashboardSettings } from '#shared/dashboards/dashboard-id.ts';
import { describeRefresh } from '#shared/dashboards/describe-refresh.ts';
import type { DashboardRefresh, RefreshPlan } from '#shared/dashboards/records.ts';
import type { UserTaskDefinition } from '#shared/scheduled-tasks/records.ts';
import { announceDashboard } from './dashboard-changes.ts';
import type { Dashboards } from './dashboards.ts';
import { DashboardError } from './storage/errors.ts';
import { executeDashboardStorage } from './storage/execute-storage.ts';
import type { DashboardItem, DashboardRepository } from './storage/types.ts';

const log = createCategoryLogger('Dashboards');

/** The setting that holds the folder of the task which has made the dashboard. */
export const folderSetting = 'folder';

/** Two clicks must not leave two tasks for one dashboard. */
const changes = new KeyedMutex();

type Refreshed = Pick<Dashboards, 'repository' | 'service' | 'getCronService'>;

/** Returns the folder in which the dashboard's data lies, if it is known. */
export async function findDataFolder(
  repository: Pick<DashboardRepository, 'settings'>,
  { id, subChatId }: Pick<DashboardItem, 'id' | 'subChatId'>,
): Promise<string | null> {
  const { [folderSetting]: folder }: DashboardSettings = await repository
    .settings(id)
    .catch(() => ({}));
  if (typeof folder === 'string') return folder;
  return subChatId === null ? null : (getSubChatSessionInfo(subChatId)?.cwd ?? null);
}

/** Returns the refusal, if the user does not agree to the task or to what each refresh does. */
type Confirm = (task: UserTaskDefinition, instructions: string) => Promise<string | undefined>;

/** Refreshes a dashboard daily or weekly from now on, once the user agrees. An earlier schedule of the dashboard is replaced. */
export function scheduleRefresh(
  dashboards: Refreshed,
  plan: RefreshPlan,
  confirm: Confirm,
): Promise<string | undefined> {
  return changes.run(plan.id, () => schedule(dashboards, plan, confirm));
}

async function schedule(
  dashboards: Refreshed,
  plan: RefreshPlan,
  confirm: Confirm,
): Promise<string | undefined> {
  const { repository, service } = dashboards;
  const cron = await dashboards.getCronService();
  const item = await repository.get(plan.id);
  if (item.status !== 'ready') throw new DashboardError('notFound');
  const { name, taskId } = await service.summarize(item);
  const message = t('dashboards.refresh.message', { name, id: item.id });
  // A crash may have left a task that the dashboard does not know of.
  const found = cron
    .listTasks()
    .find(({ id, payload }) => (taskId === null ? payload.message === message : id === taskId));
  const [hour, minute] = plan.time.split(':').map(Number);
  const definition: UserTaskDefinition = {
    name: found?.name ?? t('dashboards.refresh.taskName', { name }).slice(0, 200),
    description: found?.description,
    localProjectId: found?.localProjectId,
    schedule: {
      kind: 'cron',
      expr: `${minute} ${hour} * * ${plan.weekday ?? '*'}`,
      tz: plan.timeZone,
    },
    payload: {
      message,
      ...found?.payload,
      cwd: (await findDataFolder(repository, item)) ?? found?.payload.cwd,
    },
    agreedAccess: plan.access,
  };
  const readInstructions = async (): Promise<string> =>
    describeRefresh(await repository.content(await repository.get(plan.id)));
  const instructions = await readInstructions();
  const refusal = await confirm(definition, instructions);
  if (refusal) return refusal;
  // Another call may have changed them while the question was open.
  if ((await readInstructions()) !== instructions) throw new DashboardError('conflict');
  if (found) {
    await cron.updateTask(found.id, definition, found.taskRevision);
    cron.toggleEnabled(found.id, true);
    if (taskId === null) await attach(dashboards, item.id, found.id);
    else announceDashboard({ id: item.id });
    return undefined;
  }
  const { chatId, subChatId } = item;
  const task = await cron.createTask(definition, {
    sourceChatId: chatId,
    sourceSubChatId: subChatId,
  });
  try {
    await attach(dashboards, item.id, task.id);
  } catch (error) {
    // Nobody would find a task that refreshes a dashboard which does not know of it.
    cron.deleteTask(task.id);
    throw error;
  }
  return undefined;
}

export async function pauseRefresh(
  dashboards: Refreshed,
  id: string,
  isPaused: boolean,
): Promise<void> {
  const taskId = await requireTask(dashboards, id);
  (await dashboards.getCronService()).toggleEnabled(taskId, !isPaused);
  announceDashboard({ id });
}

/** Refreshes the dashboard now, as it is at its times, unless that is already going on. */
export async function refreshNow(dashboards: Refreshed, id: string): Promise<void> {
  const taskId = await requireTask(dashboards, id);
  const result = (await dashboards.getCronService()).runNow(taskId);
  if (!result.success && result.reason !== 'task_running') throw new DashboardError('disabled');
}

export function removeRefresh(dashboards: Refreshed, id: string): Promise<void> {
  return changes.run(id, async () => {
    await deleteTaskOf(dashboards, await dashboards.repository.get(id));
    await attach(dashboards, id, null);
  });
}

/** Deletes a dashboard and stops refreshing it. */
export function deleteDashboard(dashboards: Refreshed, id: string): Promise<void> {
  const { repository } = dashboards;
  return changes.run(id, async () => {
    await deleteTaskOf(dashboards, await repository.get(id));
    await repository.remove(id, guardCurrentIdentity());
    announceDashboard({ id });
  });
}

/** Returns the task that refreshes the dashboard, and none that the user has given other work. */
async function requireTask({ repository, service }: Refreshed, id: string): Promise<string> {
  const { taskId } = await service.summarize(await repository.get(id));
  if (taskId !== null) return taskId;
  announceDashboard({ id });
  throw new DashboardError('conflict');
}

export async function readRefresh(
  dashboards: Refreshed,
  taskId: string | null,
): Promise<DashboardRefresh | null> {
  if (taskId === null) return null;
  const [task] = (await dashboards.getCronService()).listTasks(taskId);
  if (!task) return null;
  const { schedule, enabled, activeRun, nextRunAt, lastRun, agreedAccess: access } = task;
  return {
    taskId,
    schedule,
    isPaused: !enabled,
    isRunning: activeRun !== null,
    runChatId: activeRun?.chatId ?? null,
    nextRunAt,
    lastRun,
    access,
  };
}

/** Deletes the scheduled task unless the user has given it other work. */
async function deleteTaskOf(
  { service, getCronService: getCron }: Refreshed,
  item: DashboardItem,
): Promise<void> {
  const { taskId } = await service.summarize(item);
  if (taskId === null) return;
  const cron = await getCron();
  try {
    cron.deleteTask(taskId);
  } catch (error) {
    if (!hasErrorCode(error, 'CRON_TASK_NOT_FOUND')) throw error;
  }
}

/** Records the task with the dashboard, and then in the registry that agents read. */
export async function attach(
  { repository }: Pick<Refreshed, 'repository'>,
  id: string,
  taskId: string | null,
): Promise<void> {
  const assertActive = guardCurrentIdentity();
  await repository.transaction(async () =>
    repository.attachTask(await repository.get(id), taskId, assertActive),
  );
  announceDashboard({ id });
  const guard = { root: repository.root, assertActive, workspaces: [] };
  const status = await executeDashboardStorage({ operation: 'status', id }, guard);
  if (!status.ok) return;
  const expectedVersion = status.data.version;
  const bound = await executeDashboardStorage(
    taskId === null
      ? { operation: 'unmountTask', id, expectedVersion }
      : { operation: 'mountTask', id, taskId, expectedVersion },
    guard,
  );
  // The refresh works without it: the dashboard itself names its task.
  if (!bound.ok) log.warn('Failed to register the task of a dashboard', { id, ...bound.error });
}
