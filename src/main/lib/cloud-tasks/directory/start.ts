import { captureLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getBackgroundTasks } from '#main/lib/agent-engines/engines.ts';
import { getDesktopPresence } from '#main/lib/desktop-presence/desktop-presence.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { findLocalProjectId } from '#main/lib/device-sync/mobile-remote/project-ids.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getCloudConfiguration } from '../connection/cloud-configuration.ts';
import { getCloudContext } from '../connection/cloud-context.ts';
import { CloudTaskDirectoryService } from './cloud-task-directory-service.ts';

function runRequest<Result>(send: () => Result): Result {
  return runWithChatIdentityScope(captureLocalIdentityScope(), send);
}

/** Creates the list of the signed-in identity's tasks. It reads nothing until a window asks. */
export function createCloudDirectory(): CloudTaskDirectoryService {
  return new CloudTaskDirectoryService({
    context: getCloudContext(),
    configuration: () => {
      const { apiBaseUrl, notifyWsUrl } = getCloudConfiguration() ?? {};
      return apiBaseUrl && notifyWsUrl ? { apiBaseUrl, notifyWsUrl } : undefined;
    },
    // A notification can arrive in the context of an identity that has left.
    runRequest,
    findLocalProjectId: (publicId) => runRequest(() => findLocalProjectId(publicId)),
    hasSchedules: async () => (await getBackgroundTasks().getStatus()).hasSchedules,
    notify: (notice) => getDesktopPresence().notifyOfBackgroundTask(notice),
    power: getShell().power,
    log: createCategoryLogger('CloudTaskDirectory'),
  });
}
