import * as z from 'zod';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { getQuickPickTasks } from '#main/lib/desktop-presence/quick-pick/create-task.ts';
import { getRecentQuickPickTasksWithStatus } from '#main/lib/desktop-presence/quick-pick/recent-tasks.ts';
import {
  getScreenCapture,
  getScreenCaptureMode,
  screenCaptureModeSchema,
} from '#main/lib/desktop-presence/screen-capture/screen-capture.ts';
import { getGlobalShortcuts } from '#main/lib/desktop-presence/shortcuts/global-shortcuts.ts';
import { shortcutRecording } from '#main/lib/desktop-presence/shortcuts/shortcut-recording.ts';
import { runtimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { quickPickTaskSchema } from '#shared/quick-pick.ts';
import { identityProcedure, publicProcedure, router } from './trpc.ts';

/** Procedures for the quick pick and for the shortcuts that work in any program. */
export default router({
  getRecentTasks: identityProcedure.input(z.object({ limit: z.int() })).query(({ input }) =>
    getRecentQuickPickTasksWithStatus(input.limit, {
      sessions: getChatSessions().sessions,
      interactions: runtimeInteractionCoordinator,
    }),
  ),
  createTask: identityProcedure
    .input(quickPickTaskSchema)
    .mutation(async ({ input: { prompt, ...message } }) => {
      const { chatId, subChatId } = await getQuickPickTasks().createQuickPickTask(prompt, message);
      return { chatId, subChatId };
    }),

  getShortcut: publicProcedure.query(() => getGlobalShortcuts().quickPick.getStatus()),
  /** Returns the state of the new shortcut. Unless it works, the former one is kept. */
  setShortcut: publicProcedure
    .input(z.object({ shortcut: z.string().min(1) }))
    .mutation(({ input }) => getGlobalShortcuts().quickPick.change(input.shortcut)),
  /** Switches the application's shortcuts off while the calling page records new keys. */
  setShortcutRecording: publicProcedure
    .input(z.object({ token: z.string().min(1), isOn: z.boolean() }))
    .mutation(({ ctx, input: { token, isOn } }) => {
      if (ctx.caller) shortcutRecording.setShortcutRecording(ctx.caller, token, isOn);
    }),

  getScreenCapture: publicProcedure.query(() => ({
    mode: getScreenCaptureMode(),
    support: getScreenCapture().getZuvadezSupportStatus(),
  })),
  setScreenCaptureMode: publicProcedure
    .input(z.object({ mode: screenCaptureModeSchema }))
    .mutation(({ input }) => getScreenCapture().setZuvadezShortcutMode(input.mode)),
});
