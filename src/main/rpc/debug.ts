import * as z from 'zod';
import {
  getGpuAccelerationSettings,
  setGpuAccelerationEnabled,
} from '#main/lib/desktop/gpu/gpu-guard.ts';
import { getDevizovevDir, getChatWorkspacePath } from '#main/lib/data/paths/path-manager.ts';
import { readChatDirectories } from '#main/lib/data/workspaces/chat-directories.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { openDebugProjectDataDir } from '#main/lib/desktop/task-manager/self-diagnosis.ts';
import {
  getAutoUpdateSetting,
  setAutoUpdateSetting,
} from '#main/lib/updates/service/auto-update-setting.ts';
import { identityProcedure, publicProcedure, router } from './trpc.ts';

/** Settings for troubleshooting. */
export const debugProcedures = router({
  getGpuAccelerationSettings: publicProcedure.query(() => getGpuAccelerationSettings()),
  setGpuAccelerationEnabled: publicProcedure
    .input(z.object({ enabled: z.boolean() }))
    .mutation(({ input }) => setGpuAccelerationEnabled(input.enabled)),
  getAutoUpdateEnabled: publicProcedure.query(() => getAutoUpdateSetting()),
  setAutoUpdateEnabled: publicProcedure
    .input(z.object({ enabled: z.boolean() }))
    .mutation(({ input }) => setAutoUpdateSetting(input.enabled)),
  /** Opens the folder in which the engine keeps a chat's data. */
  openProjectDataDir: identityProcedure
    .input(z.object({ chatId: z.string() }))
    .mutation(({ input }) =>
      openDebugProjectDataDir(input.chatId, {
        readChat(chatId) {
          const chat = readChatDirectories(chatId);
          const workspacePath = getChatWorkspacePath(chatId);
          return chat ? { worktreePath: chat.worktreePath, workspacePath } : null;
        },
        agentHome: getDevizovevDir(),
        openPath: (folder) => getShell().app.openPath(folder),
      }),
    ),
});
