import { getChatLifecycle } from '#main/lib/chat-sessions/lifecycle/chat-lifecycle.ts';
import { DataImportRecordRepository } from '#main/lib/data/imports/import-records.ts';
import {
  getChatWorkspacePath,
  getDefaultWorkspacePath,
  getDevizovevDir,
  getDevizovevPath,
} from '#main/lib/data/paths/path-manager.ts';
import { ChatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getScheduledTasks } from '#main/lib/scheduled-tasks/scheduled-tasks.ts';
import { ScheduledTaskImportService } from './schedules/scheduled-task-import-service.ts';
import { TaskImportWorkflow } from './workflow/task-import-workflow.ts';

/** Creates the workflow that imports tasks into the current identity. */
export function createTaskImportWorkflow(): TaskImportWorkflow {
  const log = createCategoryLogger('DataImport');
  const records = new DataImportRecordRepository();
  return new TaskImportWorkflow({
    // In the user's own folder, the files of an import that a crash has cut off would stay.
    workspaces: new ChatWorkspaces({
      getRoot: getChatWorkspacePath,
      getTaskFolder: () => null,
      getApplicationData: getDevizovevDir,
      log,
    }),
    getDefaultWorkspace: getDefaultWorkspacePath,
    getConfigDirectory: getDevizovevDir,
    getSpoolRoot: () => getDevizovevPath('migration', 'task-import-spool'),
    removeChat: (chatId) => getChatLifecycle().deletion.permanentlyDeleteChatWithCleanup(chatId),
    schedules: new ScheduledTaskImportService(records, (taskId) =>
      getScheduledTasks().cronScheduler.addTask(taskId),
    ),
    records,
    log,
  });
}
