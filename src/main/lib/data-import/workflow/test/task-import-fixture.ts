import path from 'node:path';
import { EngineSessionFiles } from '#main/lib/chat-sessions/lifecycle/engine-session-files.ts';
import { deleteChat } from '#main/lib/data/chats/delete-chats.ts';
import { listIncompleteChats } from '#main/lib/data/chats/incomplete-chats.ts';
import { getChatWithDetails } from '#main/lib/data/chats/read-chats.ts';
import { DataImportRecordRepository } from '#main/lib/data/imports/import-records.ts';
import { ChatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { ScheduledTaskImportService } from '../../schedules/scheduled-task-import-service.ts';
import { ImportControl } from '../import-control.ts';
import {
  type TaskImportDeps,
  type TaskImportRequest,
  TaskImportWorkflow,
} from '../task-import-workflow.ts';

/** Creates the workflow for an application whose files lie in the directory. */
export function createTaskImport(directory: string, overrides: Partial<TaskImportDeps> = {}) {
  const workspaces = new ChatWorkspaces({
    getRoot: () => path.join(directory, 'workspaces'),
    getTaskFolder: () => null,
    getApplicationData: () => directory,
    log,
  });
  const configDirectory = path.join(directory, 'config');
  const sessions = new EngineSessionFiles({
    configDirectory: () => configDirectory,
    temporaryDirectory: () => path.join(directory, 'tmp'),
  });

  async function removeChat(chatId: string): Promise<void> {
    const chat = getChatWithDetails(chatId)!;
    await deleteChat(chatId, async () => {
      for (const { sessionId } of chat.subChats) {
        if (sessionId) await sessions.delete({ sessionId, cwd: chat.worktreePath! });
      }
      await workspaces.removePrivateWorkspaceIfUnused(chat);
    });
  }

  const records = new DataImportRecordRepository();
  const deps: TaskImportDeps = {
    workspaces,
    removeChat,
    schedules: new ScheduledTaskImportService(records, () => {}),
    records,
    getDefaultWorkspace: () => path.join(directory, 'workspace'),
    getConfigDirectory: () => configDirectory,
    getSpoolRoot: () => path.join(directory, 'spool'),
    log,
    ...overrides,
  };
  const workflow = new TaskImportWorkflow(deps);
  return {
    deps,
    configDirectory,
    run: (source: TaskImportRequest['source'], request: Partial<TaskImportRequest> = {}) =>
      workflow.run({
        source,
        selection: { mode: 'time', range: 'all' },
        control: new ImportControl(),
        onProgress: () => {},
        ...request,
      }),
    /** Does what the application does after a crash. */
    removeLeftovers: async (): Promise<void> => {
      for (const chatId of listIncompleteChats()) await removeChat(chatId);
    },
  };
}
