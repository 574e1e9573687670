import * as z from 'zod';
import { dashboardIdSchema } from '#shared/dashboards/dashboard-id.ts';

const nullableText = z.string().nullable().default(null);

/** What the application records in a dashboard folder. Agents never write it. */
export const metadataSchema = z.object({
  id: dashboardIdSchema,
  revision: z.int().min(0),
  name: z.string().optional(),
  chatId: nullableText,
  subChatId: nullableText,
  scheduledTaskId: nullableText,
  deliveredFingerprint: nullableText,
  manifestFingerprint: z.string().optional(),
  deletedAt: z.iso.datetime().optional(),
});

export type DashboardClientMetadata = z.infer<typeof metadataSchema>;

export type MetadataInput = z.input<typeof metadataSchema> & {
  /** "manifest" if the dashboard declares its schedule itself, and so has no task of the application. */
  scheduledTaskSource?: 'manifest' | 'client';
};
