import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';

/** Whether the system notifies the user when a task ends or waits for an answer. */
export const desktopNotificationsEnabledSetting = defineSetting({
  key: 'desktopNotificationsEnabled',
  schema: z.boolean(),
  default: true,
  scope: 'device',
});
