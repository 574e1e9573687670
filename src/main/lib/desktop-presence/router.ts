import * as z from 'zod';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { identityProcedure, publicProcedure, router } from '#main/rpc/trpc.ts';
import { taskViewPreferencesSchema, visibleContentSchema } from '#shared/desktop-api/presence.ts';
import { getDesktopPresence } from './desktop-presence.ts';
import { desktopNotificationsEnabledSetting } from './notifications/notification-setting.ts';
import { markLocalContentRead } from './unread/read-content.ts';

/** Keeps the tray, the notifications and the unread marks in step with what the pages show. */
export default router({
  areNotificationsEnabled: publicProcedure.query(() =>
    getSetting(desktopNotificationsEnabledSetting),
  ),
  setNotificationsEnabled: publicProcedure
    .input(z.object({ isEnabled: z.boolean() }))
    .mutation(({ input }) => setSetting(desktopNotificationsEnabledSetting, input.isEnabled)),

  /** Says which task the page shows. Pages repeat it, because it holds for 15 seconds. */
  reportView: identityProcedure.input(taskViewPreferencesSchema).mutation(({ ctx, input }) => {
    const { caller, scope } = ctx;
    if (!caller) return;
    getDesktopPresence().receivers.subscribeTaskNotifications(
      caller.page.id,
      { ...input, scope },
      (notification) =>
        caller.page.send('task-notification:show', { ...notification, identityScope: scope }),
      () => caller.isCurrent,
    );
  }),
  markContentRead: identityProcedure
    .input(visibleContentSchema)
    .mutation(({ input }) => markLocalContentRead(input)),
  /** Sets the number at the application's icon. Only the main window's page may. */
  reportUnreadCount: identityProcedure
    .input(z.object({ count: z.number() }))
    .mutation(({ ctx, input }) =>
      getDesktopPresence().badge.updateApplicationUnreadCount(
        ctx.caller?.window,
        input.count,
        ctx.scope,
      ),
    ),
});
