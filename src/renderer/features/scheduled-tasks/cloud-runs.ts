import { toast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { errorMessage } from '#shared/errors.ts';
import type { RunRow } from '#shared/scheduled-tasks/records.ts';
import { CRON_EVENTS } from '#shared/tracking-events/cron.ts';

type CloudAction = 'run-once' | 'resume' | 'pause';

/** What this page needs from the service that runs scheduled tasks in the cloud. */
export interface CloudScheduler {
  manage(
    action: CloudAction,
    taskId: string,
  ): Promise<{ delivery: 'confirmed' | 'rejected' | 'unknown'; code?: string }>;
  track(eventType: string, fields: Record<string, unknown>): void;
}

export interface CloudExecution {
  id: string;
  taskId: string;
  taskName: string;
  scheduledAt: string;
  scheduledTimeNs: string;
  status: string;
  /** A 64-bit integer. */
  durationMs?: string | number;
  errorCode?: string;
}

const localStatuses: Readonly<Record<string, string>> = { completed: 'ok', failed: 'error' };
const confirmations = {
  'run-once': 'cron.cloud.accepted',
  resume: 'cron.taskEnabled',
  pause: 'cron.taskDisabled',
} as const;

/** Converts a cloud execution, so that cloud and local runs share one log. */
export function toCloudRunRow<Scope>(
  execution: CloudExecution,
  scope: Scope,
): RunRow & { timeNs: string; cloudExecution: CloudExecution; scope: Scope } {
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
    missedCount: null,
  };
}

/** Sends an action to the cloud scheduler. Every outcome ends in a toast. */
export async function manageCloudTask(
  cloud: CloudScheduler,
  action: CloudAction,
  taskId: string,
  origin: { source: 'task_card' } | { source: 'run_log'; log_id: string },
): Promise<void> {
  try {
    const { delivery, code } = await cloud.manage(action, taskId);
    const eventType = action === 'run-once' ? CRON_EVENTS.RUN_NOW : CRON_EVENTS.TOGGLE_ENABLED;
    cloud.track(eventType, { location: 'cloud', task_id: taskId, action, delivery, ...origin });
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
