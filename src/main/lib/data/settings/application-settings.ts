import * as z from 'zod';
import { defineSetting } from './define-setting.ts';

// The owners of these two settings are below the database in the layer order, so start-up hands them the values.

/** The app mode that the profile starts in. */
export const appModeSetting = defineSetting({
  key: 'appMode',
  schema: z.string().optional(),
  default: undefined,
  scope: 'device',
});

/** The domain of a private deployment, which replaces the default service endpoints. */
export const customDomainSetting = defineSetting({
  key: 'customDomain',
  schema: z.string().optional(),
  default: undefined,
  scope: 'device',
});
