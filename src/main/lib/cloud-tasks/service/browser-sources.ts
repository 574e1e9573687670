import { windowManager } from '#main/lib/desktop/window-manager.ts';
import type { CloudSources } from '#main/lib/in-app-browser/cloud/task-source.ts';
import { CloudTaskError } from '../connection/cloud-task-error.ts';
import type { CloudTaskService } from './cloud-task-service.ts';

type Service = Pick<
  CloudTaskService,
  'captureCreateWindowSource' | 'captureTaskSource' | 'onTaskChanged' | 'subscribeAgentEvents'
>;

/** Gives the pages that the in-app browser shows beside a task what they may know of it. */
export function createBrowserSources(
  service: Service,
  findOwner = findOwnerOfPage,
): Required<CloudSources> {
  return {
    tasks: {
      captureTaskSource: (pageId, task) => service.captureTaskSource(findOwner(pageId), task),
      subscribeAgentEvents: (pageId, task, sink) =>
        service.subscribeAgentEvents(findOwner(pageId), task, sink),
      bindCloudMessages: ({ window }, { taskId }, onChange) =>
        service.onTaskChanged(String(window.id), (change) => {
          if (change.taskId === taskId) onChange();
        }),
    },
    drafts: {
      capture: (pageId, { scope, draftId }) => ({
        ...service.captureCreateWindowSource(findOwner(pageId), scope),
        subChatId: draftId,
      }),
    },
  };
}

function findOwnerOfPage(pageId: number): string {
  const window = windowManager.getAll().find(({ page }) => page.id === pageId);
  if (!window) throw new CloudTaskError('FORBIDDEN');
  return String(window.id);
}
