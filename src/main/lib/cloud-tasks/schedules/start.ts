import { executeAuthFetch } from '#main/auth/api/auth-fetch.ts';
import { LazyService } from '#main/lib/system/lifecycle/lazy-service.ts';
import type { Sender } from '#platform/shell/api.ts';
import { getCloudConfiguration } from '../connection/cloud-configuration.ts';
import { getCloudContext } from '../connection/cloud-context.ts';
import { getCloudTasks } from '../service/start.ts';
import { CloudScheduledTaskService } from './cloud-scheduled-task-service.ts';

const schedules = new LazyService(
  () =>
    new CloudScheduledTaskService({
      context: getCloudContext(),
      configuration() {
        const { apiBaseUrl, policy } = getCloudConfiguration() ?? {};
        const isOffered = policy?.schedulerContract === 'scheduler-v1';
        return isOffered && apiBaseUrl ? { apiBaseUrl } : undefined;
      },
      fetch: executeAuthFetch,
      admitSessions: (window, scope, taskIds) =>
        getCloudTasks().admitScheduledTasks(window, scope, taskIds),
      async listModes(window, scope, signal) {
        const modes = await getCloudTasks().directory.models(window, { scope }, signal);
        return modes.map(({ mode }) => mode);
      },
      holdAttachments: (window, scope, items) =>
        getCloudTasks().attachments.hold(Number(window), scope, items),
    }),
);

/** Returns the service for calls of a page. What they start belongs to its window until that reloads or closes. */
export function getCloudSchedules(owner: string, caller: Sender): CloudScheduledTaskService {
  const service = schedules.get();
  const isNew = service.registerWindow(owner, caller.documentId);
  if (isNew) caller.window.onClosed(() => service.closeWindow(owner));
  return service;
}
