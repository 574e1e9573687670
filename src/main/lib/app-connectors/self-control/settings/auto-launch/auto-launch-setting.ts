import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';

/** Whether the system starts the application when the user logs in. */
export const autoLaunchSetting = defineSetting({
  key: 'autoLaunchEnabled',
  schema: z.boolean(),
  default: false,
  scope: 'device',
});
