import * as z from 'zod';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import type { AppSetting, AppSettingAnswer } from '#shared/apps/settings.ts';
import { withAppSettings } from './app-settings.ts';

const appId = z.string().min(1).max(255);

/** The settings that installed applications declare, for the user. */
export default router({
  list: identityProcedure
    .input(z.object({ appId }))
    .query(({ input }): Promise<AppSetting[]> =>
      withAppSettings(input.appId, (settings, app) => settings.list(app)),
    ),
  change: identityProcedure
    .input(z.object({ appId, key: z.string().max(128), value: z.json() }))
    .mutation(({ input: { appId: id, key, value } }): Promise<AppSettingAnswer> =>
      withAppSettings(id, (settings, app) => settings.change(app, key, value)),
    ),
});
