import * as z from 'zod';
import { defineSetting } from './define-setting.ts';

/** Whether the user has finished or skipped the tour for new users, in whichever browser. */
export const tourSeenSetting = defineSetting({
  key: 'internal:tourSeen',
  schema: z.boolean(),
  default: false,
  scope: 'device',
});
