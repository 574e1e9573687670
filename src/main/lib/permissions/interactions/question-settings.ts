import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';

/** Whether a question that times out is answered with the option that the agent recommends. */
export const questionAutoSelectSetting = defineSetting({
  key: 'questionAutoSelect',
  schema: z.boolean(),
  default: false,
  scope: 'identity',
});
