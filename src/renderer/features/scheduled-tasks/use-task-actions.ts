import { useMutation, useQueryClient } from '@tanstack/react-query';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import type { FailureTexts } from '#renderer/platform/design/failure-text.ts';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { RunRow, ScheduledTask } from '#shared/scheduled-tasks/records.ts';
import { type CloudScheduler, manageCloudTask } from './cloud-runs.ts';

export const taskFailureTexts: FailureTexts = {
  CAPABILITY_UNAVAILABLE: 'cron.failure.application',
  CRON_MODE_POLICY_REJECTED: 'cron.runLogs.detail.missedReasons.mode_policy_rejected',
  CRON_OWN_KEY_MODEL_REFUSED: 'cron.failure.ownKey',
  CRON_PAYLOAD_INVALID: 'cron.failure.payload',
  CRON_PROJECT_NOT_FOUND: 'cron.failure.folder',
  CRON_SCHEDULE_INVALID: 'cron.problem.never',
  CRON_TASK_CHANGED: 'cron.failure.changed',
  CRON_TASK_NOT_FOUND: 'cron.taskNotFound',
  PROJECT_NOT_FOUND: 'cron.failure.folder',
  WORKSPACE_UNAVAILABLE: 'cron.failure.folder',
  model_catalog_unavailable: 'cron.failure.model',
};

const runNowRefusals = {
  task_running: 'cron.taskAlreadyRunning',
  task_not_found: 'cron.taskNotFound',
  mode_policy_rejected: 'cron.runLogs.detail.missedReasons.mode_policy_rejected',
} as const;

/** Returns the actions on tasks. Each ends in a toast; the view reloads when the main process reports the change. */
export function useAutomationTaskActions(cloud?: CloudScheduler) {
  const { cron } = useRpc();
  const queryClient = useQueryClient();
  const failure = {
    meta: { showsFailure: true },
    onError: (error: unknown) => showErrorToast(error, taskFailureTexts),
  };
  const run = useMutation({
    ...cron.runNow.mutationOptions(),
    ...failure,
    onSuccess(result) {
      if (result.success) toast.success(t('cron.taskRunning'));
      else toast.error(t(runNowRefusals[result.reason]));
      const isRunning = result.success || result.reason === 'task_running';
      // The button stays busy until the task shows its run.
      return isRunning ? queryClient.invalidateQueries(cron.list.queryFilter()) : undefined;
    },
  });
  const toggle = useMutation({
    ...cron.toggleEnabled.mutationOptions(),
    ...failure,
    onSuccess: ({ enabled }) =>
      toast.success(t(enabled ? 'cron.taskEnabled' : 'cron.taskDisabled')),
  });
  const remove = useMutation({
    ...failure,
    mutationFn: async ({ id, name }: ScheduledTask) => {
      const question = { title: t('cron.delete.title', { name }), text: t('cron.delete.text') };
      const isAgreed = await confirm({ ...question, action: t('cron.delete'), isDangerous: true });
      if (isAgreed) await cron.delete.mutate({ id });
    },
  });
  return {
    isRunPending: run.isPending,
    runNow: (id: string) => run.mutate({ id }),
    setEnabled: (id: string, enabled: boolean) => toggle.mutate({ id, enabled }),
    remove: (task: ScheduledTask) => remove.mutate(task),
    rerunFromRunLog({ id, status, taskName, taskId, location }: RunRow): void {
      if (status !== 'error' || !taskName) return;
      if (location === 'local') run.mutate({ id: taskId });
      else if (cloud)
        void manageCloudTask(cloud, 'run-once', taskId, { source: 'run_log', log_id: id });
    },
  };
}
