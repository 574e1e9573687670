import * as z from 'zod';
import { sessionStatusSchema } from '#shared/cloud-sessions/protocol.ts';
import { validItems } from '#shared/valid-items.ts';

/**
 * The HTTP API of the directory: the tasks and projects of all of a user's computers, and those in the background. Only
 * the computer that owns an entry writes it. A change that the user makes elsewhere is passed on to that computer.
 */
export const METADATA_PATH = {
  reports: '/api/v1/metadata/reports',
  records: '/api/v1/metadata/records',
  preferences: '/api/v1/sidebar/preferences',
  projects: '/api/v1/session-projects',
  sessions: '/api/v1/chat-sessions',
} as const;

/** Names the computer that a command is for. Such a command also needs the header `Idempotency-Key`. */
export const DEVICE_HEADER = 'X-Device-Id';

/** The gateway pushes an event to this stream after entries of another device have changed. */
export const METADATA_STREAM = 'nuvikwork.metadata';

export const maxReportItems = 1000;

/** An ISO 8601 time with up to six digits after the second. */
const timestamp = z.string().refine((text) => toMicroseconds(text) !== undefined);
const id = z.string().min(1).max(256);
const name = z.string().max(1000);

const metadataSchema = z.looseObject({
  session_namespace: z.string().max(64),
  /** When the user last worked on the entry. */
  activity_at: timestamp.optional(),
});

const commonFields = {
  action: z.enum(['upsert', 'delete']),
  user_id: id,
  device_id: id,
  created_at: timestamp,
  /** The version of the entry. */
  updated_at: timestamp,
  pinned: z.boolean(),
  metadata: metadataSchema,
};

const sessionItemSchema = z.object({
  type: z.literal('session'),
  ...commonFields,
  session_id: id,
  session_title: name,
  session_project_id: id.nullable(),
  archived_at: timestamp.nullable(),
  session_type: z.enum(['super', 'scheduler']).default('super'),
  session_status: sessionStatusSchema.optional(),
  extra_data: z.looseObject({ scheduler_task_id: z.string().optional() }).optional(),
});

const projectItemSchema = z.object({
  type: z.literal('session_project'),
  ...commonFields,
  session_project_id: id,
  session_project_name: name,
});

/** One entry in a report of the computer that owns it. */
export const reportItemSchema = z.discriminatedUnion('type', [
  sessionItemSchema,
  projectItemSchema,
]);
export type ReportItem = z.infer<typeof reportItemSchema>;

export const reportSchema = z.object({
  device_id: id,
  source_instance_id: id,
  items: z.array(reportItemSchema).min(1).max(maxReportItems),
});

export const receiptSchema = z.object({
  type: z.enum(['session', 'session_project']),
  id: z.string(),
  /** "applied" also answers a repeat of the version that the directory already holds. */
  result: z.enum(['applied', 'ignored']),
  /** The version that the directory holds. */
  accepted_updated_at: z.string(),
});
export type ReportReceipt = z.infer<typeof receiptSchema>;

/** An entry as the directory lists it. */
export const directoryRowSchema = z.looseObject({
  type: z.enum(['session', 'session_project']),
  id,
  source: z.enum(['cloud', 'desktop']),
  device_id: z.string().optional(),
  name: z.string(),
  session_project_id: z.string().nullable().optional(),
  metadata: z.looseObject({ session_namespace: z.string().optional() }),
  pinned: z.boolean(),
  archived_at: z.string().nullable().optional(),
  created_at: z.string(),
  updated_at: z.string(),
  session_type: z.string().optional(),
  session_status: z.string().optional(),
  unread: z.boolean().optional(),
  extra_data: z.record(z.string(), z.unknown()).optional(),
});
export type DirectoryRow = z.infer<typeof directoryRowSchema>;

export const recordsPageSchema = z.object({
  items: validItems(directoryRowSchema),
  /** The `cursor` of the next page, or null at the end. */
  next_cursor: z.string().nullable(),
});

export const directoryPageSchema = z.object({
  items: validItems(directoryRowSchema),
  total: z.int().nonnegative(),
  offset: z.int().nonnegative(),
  limit: z.int().positive(),
});
export type DirectoryPage = z.infer<typeof directoryPageSchema>;

/** How each region of the sidebar is sorted. */
export const sidebarPreferencesSchema = z.partialRecord(
  z.enum(['pinned', 'recent', 'projects', 'project_sessions']),
  z.enum(['manual', 'recency', 'created', 'name']),
);
export type SidebarPreferences = z.infer<typeof sidebarPreferencesSchema>;

/** The answers to the commands on projects. */
export const projectReceiptSchema = z.looseObject({
  session_project_id: z.string(),
  device_id: z.string().optional(),
  updated_at: z.string(),
  /** "completed" if another computer has carried the command out. */
  execution: z.string().optional(),
});
export const membershipReceiptSchema = projectReceiptSchema.extend({
  session_id: z.string(),
  session_project_id: z.string().nullable(),
});
export const archiveReceiptSchema = projectReceiptSchema.extend({
  archived_count: z.int().nonnegative().optional(),
});

const timePattern = /^(\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d)(?:\.(\d{1,6}))?(Z|[+-]\d\d:\d\d)$/;

/** Returns a time as microseconds since the epoch, or undefined for any other text. */
export function toMicroseconds(text: string): number | undefined {
  const [, seconds = '', fraction = '', zone = ''] = timePattern.exec(text) ?? [];
  const milliseconds = Date.parse(seconds + zone);
  return Number.isNaN(milliseconds)
    ? undefined
    : milliseconds * 1000 + Number(fraction.padEnd(6, '0'));
}

/** Returns the id under which the directory knows the entry. */
export function idOfReport(item: ReportItem): string {
  return item.type === 'session' ? item.session_id : item.session_project_id;
}
