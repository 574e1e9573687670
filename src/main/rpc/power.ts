import * as z from 'zod';
import { autoLaunchSetting } from '#main/lib/app-connectors/self-control/settings/auto-launch/auto-launch-setting.ts';
import {
  getAutoLaunch,
  setAutoLaunchEnabled,
} from '#main/lib/app-connectors/self-control/settings/auto-launch/own-auto-launch.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import {
  closeWindowActions,
  closeWindowActionSetting,
  saveCloseWindowAction,
} from '#main/lib/desktop/activation/close-policy.ts';
import {
  getPreventSleep,
  preventSleepSetting,
  setPreventSleepEnabled,
} from '#main/lib/desktop/sleep/prevent-sleep.ts';
import { getExceptionPrechecks } from '#main/lib/desktop/sleep/start.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { exceptionPrecheckRequestSchema } from '#shared/exception-precheck.ts';
import { identityProcedure, publicProcedure, router } from './trpc.ts';

/** Procedures for what the application does while nobody looks at it. */
export default router({
  getCloseWindowAction: publicProcedure.query(() => getSetting(closeWindowActionSetting)),
  setCloseWindowAction: publicProcedure
    .input(z.object({ action: z.enum(closeWindowActions) }))
    .mutation(({ input }) => saveCloseWindowAction(input.action)),

  getAutoLaunch: publicProcedure.query(() => ({
    isSupported: getAutoLaunch().isSupported,
    isEnabled: getSetting(autoLaunchSetting),
  })),
  setAutoLaunch: publicProcedure
    .input(z.object({ isEnabled: z.boolean() }))
    .mutation(({ input }) => setAutoLaunchEnabled(input.isEnabled)),

  isPreventSleepEnabled: publicProcedure.query(() => getSetting(preventSleepSetting)),
  preventSleepChanges: publicProcedure.subscription(({ signal }) =>
    eventStream(getPreventSleep().onPreventSleepChanged, signal),
  ),
  setPreventSleepEnabled: publicProcedure
    .input(z.object({ isEnabled: z.boolean() }))
    .mutation(({ input }) => setPreventSleepEnabled(input.isEnabled)),
  /** Returns null if nothing outside the application made the task fail. */
  checkExceptionBeforeDisplay: identityProcedure
    .input(exceptionPrecheckRequestSchema)
    .mutation(
      async ({ input, signal }) =>
        (await getExceptionPrechecks().checkExceptionBeforeDisplay(input, signal)) ?? null,
    ),
});
