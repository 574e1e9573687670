import * as z from 'zod';
import { validItems } from '#shared/valid-items.ts';

/** The paths of the marketplace, relative to its base URL. */
export const appMarketPaths = {
  catalog: 'catalog/query',
  detail: 'catalog/detail',
  metadata: 'metadata/query',
} as const;

/** Carries the request context: the JSON text of a `MarketContext` in base64url. */
export const marketContextHeader = 'x-nkapp-context';

export const marketContextSchema = z.object({
  uid: z.string().optional(),
  orgIds: z.array(z.string()),
  client: z.object({
    product: z.string(),
    clientVersion: z.string(),
    channel: z.string(),
    platform: z.string(),
    arch: z.string(),
    locale: z.enum(['zh-CN', 'zh-TW', 'en-US']),
    runtimeVersion: z.string(),
    manifestVersions: z.array(z.number()),
    packageTargetVersion: z.number(),
  }),
});

/** Tells the marketplace for whom and for which build it chooses applications. */
export type MarketContext = z.infer<typeof marketContextSchema>;

const marketItemSchema = z.object({
  appId: z.string().min(1),
  name: z.string(),
  summary: z.string(),
  iconUrl: z.string().nullable(),
  publisher: z.object({ name: z.string() }),
  categoryIds: z.array(z.string()),
  presentation: z.looseObject({ hidden: z.boolean().optional() }).optional(),
  displayVersion: z.string().nullable(),
  sizeBytes: z.number().optional(),
  availability: z.object({ status: z.string(), reasonCode: z.string().nullish() }),
});

export type MarketAppItem = z.infer<typeof marketItemSchema>;

const marketDisabled = z.boolean().default(false);

const marketCategorySchema = z.object({
  /** Appears in the `categoryIds` of items. */
  code: z.string().min(1),
  displayNameI18n: z.record(z.string(), z.string()).default({}),
});

export type AppMarketCategory = z.infer<typeof marketCategorySchema>;

export const catalogPageSchema = z.object({
  marketDisabled,
  /** All that the marketplace has applications for, whatever was asked for. */
  categories: z.array(z.unknown()).default([]).pipe(validItems(marketCategorySchema)),
  items: z.array(z.unknown()).default([]).pipe(validItems(marketItemSchema)),
  nextCursor: z.string().nullish(),
});

export const catalogDetailSchema = z.object({
  marketDisabled,
  item: marketItemSchema.nullish(),
  description: z.string().nullish(),
  releaseNotes: z.string().nullish(),
});

const sha256 = z.string().regex(/^[\da-f]{64}$/);

const marketReleaseSchema = z.object({
  releaseId: z.string().optional(),
  version: z.string(),
  archiveSha256: sha256,
  sizeBytes: z.int().positive(),
  /** The manifest as it stands in the package. */
  nkappRawMeta: z.record(z.string(), z.unknown()),
  /** The servers that the pages of the tools may reach. */
  toolPageServers: z.array(z.string()).optional(),
  notes: z.string().nullish(),
  packageUrl: z.string(),
});

const installedReleaseSchema = z.object({ version: z.string(), archiveSha256: sha256 });

/** Identifies an installed package for the question whether there is a newer one. */
export type InstalledRelease = z.infer<typeof installedReleaseSchema>;

const marketMetadataSchema = z.object({
  appId: z.string(),
  status: z.string(),
  reasonCode: z.string().nullish(),
  /** Says what does not fit if the reason is "RUNTIME_INCOMPATIBLE". */
  compatibilityCode: z.string().nullish(),
  release: marketReleaseSchema.optional(),
  /** Whether the installed package is one that the marketplace has released. */
  baselineEvidence: installedReleaseSchema.extend({ recognized: z.boolean() }).optional(),
});

export type MarketMetadata = z.infer<typeof marketMetadataSchema>;

export const metadataAnswerSchema = z.object({
  marketDisabled,
  results: z.array(marketMetadataSchema).default([]),
});

const metadataRequestSchema = z.discriminatedUnion('intent', [
  z.object({ appId: z.string(), intent: z.literal('install') }),
  z.object({ appId: z.string(), intent: z.literal('update'), installed: installedReleaseSchema }),
]);

/** Asks which release may be installed, or may replace the installed one. */
export type MetadataRequest = z.infer<typeof metadataRequestSchema>;

export const marketQuerySchemas = {
  catalog: z.object({
    query: z.string().optional(),
    categoryId: z.string().optional(),
    pageSize: z.int().min(1).max(100),
    cursor: z.string().optional(),
  }),
  detail: z.object({ appId: z.string() }),
  metadata: z.object({ apps: z.array(metadataRequestSchema).max(100) }),
};
