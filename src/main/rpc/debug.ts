import * as z from 'zod';
import { getChatLifecycle } from '#main/lib/chat-sessions/lifecycle/chat-lifecycle.ts';
import { deepLinks } from '#main/lib/desktop/deep-links/deep-links.ts';
import {
  getGpuAccelerationSettings,
  setGpuAccelerationEnabled,
} from '#main/lib/desktop/gpu/gpu-guard.ts';
import { getDevizovevDir, getChatWorkspacePath } from '#main/lib/data/paths/path-manager.ts';
import { listRecentChats } from '#main/lib/data/chats/chat-lists.ts';
import { listArchivedChats, listDeletedChats } from '#main/lib/data/chats/read-chats.ts';
import { resetProjectMigration } from '#main/lib/data/projects/reset-migration.ts';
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
  /** Opens a link of the application as if another program had. Returns false if it is none of ours. */
  runDeepLink: publicProcedure
    .input(z.object({ link: z.string().trim().max(16_384) }))
    .mutation(({ input: { link } }) => {
      if (!deepLinks.isOwn(link) || !URL.canParse(link)) return false;
      // A link may ask the user, and then the page has to answer first.
      void deepLinks.handleDeepLink(link);
      return true;
    }),
  /** Permanently deletes all tasks of the current mode, also those in the archive and the trash. */
  clearChats: identityProcedure.mutation(async () => {
    const chats = [
      ...listRecentChats({ limit: Number.MAX_SAFE_INTEGER }),
      ...listArchivedChats(),
      ...listDeletedChats(),
    ];
    const { deletion } = getChatLifecycle();
    const result = await deletion.permanentlyDeleteChatsBatch(chats.map(({ id }) => id));
    if (result.error !== undefined) throw result.cause;
  }),
  resetProjectMigration: identityProcedure.mutation(resetProjectMigration),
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
