import * as z from 'zod';

/** The path of the cloud memory service on the account service's host. */
export const cloudMemoryPath = '/api/memory';

/** "user" and "memory" are the core files, "soul" the persona, "daily" the notes of tasks. */
const cloudScopeSchema = z.enum(['user', 'memory', 'soul', 'daily', 'external']);

const placementSchema = z.object({
  /** Such as "/MEMORY.md". */
  path: z.string().startsWith('/'),
  /** The first line of the entry in the file, counted from 1. */
  from: z.int(),
  lines: z.int(),
  view_version: z.string(),
});

export const cloudMetadataSchema = z.object({
  importance: z.string().optional(),
  /** Identifies the local source that an imported record came from. */
  source_key: z.string().optional(),
  date: z.string().optional(),
  source_session_id: z.string().optional(),
});
export type CloudMetadata = z.infer<typeof cloudMetadataSchema>;

export const cloudRecordSchema = z.object({
  id: z.string().regex(/^mem_[0-9a-f]{32}$/),
  version: z.string(),
  scope: cloudScopeSchema,
  memory: z.string(),
  metadata: cloudMetadataSchema,
  source: placementSchema.optional(),
  truncated: z.boolean().optional(),
  /** Milliseconds since the epoch. */
  created_at: z.number().optional(),
});
export type CloudRecord = z.infer<typeof cloudRecordSchema>;

export const cloudMemoryStateSchema = z.object({
  view_version: z.string().min(1),
  owner: z.object({ user_id: z.string(), org_id: z.string() }),
  dataset_id: z.string().min(1),
});
export type CloudMemoryState = z.infer<typeof cloudMemoryStateSchema>;

export const coreSchema = z.object({
  files: z.array(
    z.object({
      path: z.string().startsWith('/'),
      entries: z.array(
        z.object({
          memory_id: z.string(),
          version: z.string(),
          from: z.int(),
          lines: z.int(),
        }),
      ),
      content: z.string(),
      updated_at: z.number().nullable(),
    }),
  ),
});
export type CloudCore = z.infer<typeof coreSchema>;

export const coreManagementSchema = z.object({
  files: z.array(
    z.object({
      path: z.string(),
      management: z.object({
        limit_bytes: z.number(),
        hard_limit_bytes: z.number(),
        used_bytes: z.number(),
        total_bytes: z.number(),
        verified: z.boolean(),
      }),
    }),
  ),
  base_core_etag: z.string(),
});
export type CoreManagement = z.infer<typeof coreManagementSchema>;

export const desktopOrganizationConfigSchema = z.object({
  capabilities: z.object({ can_write: z.boolean(), blocked_reason: z.string().nullish() }),
  context: z.object({ user_id: z.string(), org_id: z.string() }),
});

export const personaConfigSchema = z.object({
  config_version: z.string(),
  settings: z.object({
    persona: z.object({
      content: z.string(),
      updated_at: z.number().nullable(),
      safety_cleared: z.boolean(),
      initialized: z.boolean(),
    }),
  }),
});
export type PersonaConfig = z.infer<typeof personaConfigSchema>;

export const listPageSchema = z.object({
  items: z.array(cloudRecordSchema),
  next_cursor: z.string().min(1).nullable(),
  view_version: z.string().min(1),
});

/** The content of a new or changed record. */
export const recordDraftSchema = z.object({
  scope: cloudScopeSchema,
  memory: z.string().min(1),
  metadata: cloudMetadataSchema.default({}),
});
export type RecordDraft = z.infer<typeof recordDraftSchema>;

export const reflectionChangeSchema = z.discriminatedUnion('action', [
  recordDraftSchema.extend({ action: z.literal('add') }),
  recordDraftSchema.extend({
    action: z.literal('replace'),
    memory_id: z.string(),
    version: z.string(),
  }),
  z.object({ action: z.literal('remove'), memory_id: z.string(), version: z.string() }),
]);
export type ReflectionChange = z.infer<typeof reflectionChangeSchema>;

/** Changes to the core that are applied together or not at all. */
export const reflectionBodySchema = z.object({
  changes: z.array(reflectionChangeSchema).min(1).max(256),
  /** The local sources that the changes import. */
  migration_sources: z.array(z.string()).max(256).optional(),
});
export type ReflectionBody = z.infer<typeof reflectionBodySchema>;

export const reflectionReceiptSchema = z.object({ core_etag: z.string() });
export type ReflectionReceipt = z.infer<typeof reflectionReceiptSchema>;

export const instructionsReviewSchema = z.object({ cleared: z.boolean() });
