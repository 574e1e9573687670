import * as z from 'zod';
import { defineSetting } from './define-setting.ts';

/**
 * The domain of a private deployment, which replaces the default service endpoints. Their owner is below the database in
 * the layer order, so start-up hands it the value.
 */
export const customDomainSetting = defineSetting({
  key: 'customDomain',
  schema: z.string().optional(),
  default: undefined,
  scope: 'device',
});
