import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';

/** Whether connector tools are loaded on demand instead of being listed up front. */
export const mcpLazyLoadSetting = defineSetting({
  key: 'mcpLazyLoad',
  schema: z.boolean(),
  default: true,
  scope: 'device',
});
