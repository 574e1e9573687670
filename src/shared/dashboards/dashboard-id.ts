import * as z from 'zod';

/** The id of a dashboard is a UUID in lower case with its hyphens. Its folder has the same name. */
export const dashboardIdSchema = z
  .string()
  .regex(/^[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}$/);

const settingKey = z.string().min(1).max(200);
const settingValue = z.union([z.string().max(4000), z.number(), z.boolean(), z.null()]);

/** What the user has set in a dashboard's view. It survives updates of the dashboard. */
export const dashboardSettingsSchema = z
  .record(settingKey, settingValue)
  .refine((settings) => Object.keys(settings).length <= 200, 'A dashboard has up to 200 settings.');
export type DashboardSettings = z.infer<typeof dashboardSettingsSchema>;

export const dashboardSettingsCommandSchema = z.discriminatedUnion('operation', [
  z.strictObject({ operation: z.literal('set'), key: settingKey, value: settingValue }),
  z.strictObject({ operation: z.literal('remove'), key: settingKey }),
  z.strictObject({ operation: z.literal('clear') }),
]);
export type DashboardSettingsCommand = z.infer<typeof dashboardSettingsCommandSchema>;
