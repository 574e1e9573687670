import { toast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { CloudExecution, SchedulerDelivery } from '#shared/cloud-schedules/records.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { errorMessage } from '#shared/errors.ts';
import { lookupTable } from '#shared/lookup-table.ts';
import type { RunRow } from '#shared/scheduled-tasks/records.ts';

type CloudAction = 'run-once' | 'resume' | 'pause';

/** Where the user has asked for an action. */
export type CloudActionOrigin = { source: 'task_card' } | { source: 'run_log'; log_id: string };

/** What this page needs from the service that runs tasks while the application is closed. */
export interface CloudScheduler {
  manage(
    action: CloudAction,
    taskId: string,
    origin: CloudActionOrigin,
  ): Promise<Pick<SchedulerDelivery, 'delivery' | 'code'>>;
}

const localStatuses = lookupTable<string>({ completed: 'ok', failed: 'error' });
const confirmations = {
  'run-once': 'cron.cloud.accepted',
  resume: 'cron.taskEnabled',
  pause: 'cron.taskDisabled',
} as const;

/** Converts a cloud execution, so that cloud and local runs share one log. */
export function toCloudRunRow(execution: CloudExecution, scope: CloudScope): RunRow {
  const { id, taskId, status } = execution;
  const duration = BigInt(execution.durationMs ?? -1);
  const durationOverflow = duration > Number.MAX_SAFE_INTEGER;
  return {
    id,
    key: `cloud/${id}`,
    timeNs: execution.scheduledTimeNs,
    location: 'cloud',
    cloudExecution: execution,
    scope,
    taskId,
    taskName: execution.taskName || null,
    taskDescription: null,
    chatId: null,
    subChatId: null,
    chatExists: null,
    localProjectId: null,
    localProjectName: null,
    runAt: Date.parse(execution.scheduledAt),
    durationMs: duration < 0 || durationOverflow ? null : Number(duration),
    durationOverflow,
    status: localStatuses[status] ?? status,
    error: execution.errorCode ?? null,
    trigger: null,
    createdAt: null,
    missedCount: execution.missedCount ?? null,
  };
}

/** Sends an action to the cloud scheduler. Every outcome ends in a toast. */
export async function manageCloudTask(
  cloud: CloudScheduler,
  action: CloudAction,
  taskId: string,
  origin: CloudActionOrigin,
): Promise<void> {
  try {
    const { delivery, code } = await cloud.manage(action, taskId, origin);
    if (delivery === 'confirmed') toast.success(t(confirmations[action]));
    else if (delivery === 'unknown') toast.error(t('cron.cloud.unknown'));
    else showRejection(code);
  } catch (error) {
    showRejection(errorMessage(error));
  }
}

function showRejection(code: string | undefined): void {
  if (code === 'TASK_BUSY') toast.info(t('cron.taskBusy'));
  else toast.error(t('cron.cloud.operationRejected'));
}
