import path from 'node:path';
import * as z from 'zod';
import { getDefaultWorkspacePath, getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { getTaskFolder } from '#main/lib/data/workspaces/task-folder.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { ProcessRows } from '#main/lib/desktop/task-manager/process-rows.ts';
import { getSelfHealLogCandidates } from '#main/lib/desktop/task-manager/self-diagnosis.ts';
import { taskManagerWindow } from '#main/lib/desktop/task-manager/task-manager-window.ts';
import { TaskManager } from '#main/lib/desktop/task-manager/task-manager.ts';
import { getInAppBrowser } from '#main/lib/in-app-browser/start.ts';
import { createCategoryLogger, getLogger } from '#main/lib/logging/logger.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { CodedError } from '#shared/errors.ts';
import {
  devToolsEventSchema,
  nodeDevToolsSchema,
  pageDevToolsSchema,
} from '#shared/task-manager.ts';
import { assertTaskDiagnosticsAccess } from './task-diagnostics-access.ts';
import { publicProcedure, router } from './trpc.ts';

const log = createCategoryLogger('TaskManager');

const taskManager = new TaskManager({
  platform: process.platform,
  getWindows: () => getShell().windows.all(),
  getEmbeddedSites() {
    const windows = getShell().windows.all();
    return getInAppBrowser()
      .tabs.all()
      .flatMap(({ webContentsId: id, windowId, title, url }) => {
        const host = windows.find((window) => window.id === windowId);
        return id === null || !host ? [] : { id, hostPageId: host.page.id, title, address: url };
      });
  },
  processes: new ProcessRows({
    platform: process.platform,
    runProgram,
    getBrowserProcesses: () => getShell().app.browserProcesses(),
    log,
  }),
  log,
});

/** A procedure that only the task manager's own page may call. */
const diagnosticsProcedure = publicProcedure.use(({ ctx, next }) => {
  const access = assertTaskDiagnosticsAccess(ctx, taskManagerWindow);
  return next({ ctx: { access, managerPageId: ctx.caller!.page.id } });
});

const listLogFolders = () =>
  getSelfHealLogCandidates({
    'app-session-log': () => getLogger().getSessionDirectory(),
    'app-log': () => getLogger().getLogsDirectory(),
    'cli-project': () => getDevizovevPath('projects'),
    'cli-workspace': () => getDefaultWorkspacePath(),
    'cli-projectless-task-folder': getTaskFolder,
  });

/** Procedures of the window with which support staff examine a running installation. */
export default router({
  isAvailable: publicProcedure.query(() => taskManagerWindow.isAvailable()),
  open: publicProcedure
    .input(z.object({ code: z.string().max(200) }))
    .mutation(({ ctx, input }) => taskManagerWindow.open(input.code, ctx.caller?.window)),

  getSnapshot: diagnosticsProcedure.query(({ ctx }) =>
    taskManager.getSnapshot(ctx.access, ctx.managerPageId),
  ),
  openPageDevTools: diagnosticsProcedure
    .input(pageDevToolsSchema)
    .mutation(({ ctx, input: { webContentsId, frameId } }) =>
      taskManager.openPageDevTools(ctx.access, ctx.managerPageId, webContentsId, frameId),
    ),
  openNodeDevTools: diagnosticsProcedure
    .input(nodeDevToolsSchema)
    .mutation(({ input }) => taskManager.openNodeDevTools(input)),
  listLogFolders: diagnosticsProcedure.query(() => listLogFolders()),
  openLogFolder: diagnosticsProcedure
    .input(z.object({ label: z.string() }))
    .mutation(async ({ input }) => {
      const folder = listLogFolders().find(({ label }) => label === input.label);
      if (!folder) throw new CodedError('DEBUG_OPEN_PATH_FAILED');
      await getShell().app.openPath(path.resolve(folder.path));
    }),
  track: diagnosticsProcedure
    .input(devToolsEventSchema)
    .mutation(({ input: { name, ...event } }) =>
      trackingService.track({ event_type: name, ...event }),
    ),
});
