import * as z from 'zod/mini';
import { isSafeArtifactLinkUrl } from '#shared/messages/safe-link.ts';

/** The path prefix of the cloud file store's API. */
export const artifactApiPrefix = '/duxo/v1';
/** Stands in for a conversation's id where the artifact space shows a file that no conversation owns. */
export const artifactSpaceSessionId = 'artifact-space';

export const artifactCategories = [
  'document',
  'spreadsheet',
  'presentation',
  'image',
  'video',
  'web',
  'code',
  'application',
  'other',
] as const;
export const externalResourceTypes = ['tamblo_doc', 'tamblo_table', 'felto_app'] as const;

const categorySchema = z.enum(artifactCategories);
const resourceTypeSchema = z.enum([
  'duxo_file',
  'local_file',
  'page_app',
  ...externalResourceTypes,
]);

/** Accepts an absolute store path without empty or relative segments, backslashes or control characters. */
export const duxoFilePathSchema = z
  .string()
  .check(z.maxLength(1024), z.regex(/^(?:\/(?!\.\.?(?:\/|$))[^/\\\p{Cc}]+)+$/u));

export const artifactReferenceSchema = z.object({
  resourceType: resourceTypeSchema,
  resourceId: z.string().check(z.minLength(1), z.maxLength(8192)),
});

export const wireReferenceSchema = z.object({
  resource_type: resourceTypeSchema,
  resource_id: z.string(),
});

export const thumbnailSchema = z.object({
  status: z.enum(['none', 'ready', 'unsupported']),
  content_revision: z.string(),
  data_url: z.optional(z.string().check(z.startsWith('data:image/'))),
});

const capabilitiesSchema = z.object({
  can_preview: z.boolean(),
  can_download: z.boolean(),
  can_rename: z.boolean(),
  can_delete: z.boolean(),
  can_attach_to_chat: z.boolean(),
});

/** An artifact as the service sends it. */
export const artifactRecordSchema = z.extend(wireReferenceSchema, {
  name: z.string(),
  path: z.string(),
  category: z.catch(categorySchema, 'other'),
  extension: z.string(),
  mime_type: z.string(),
  size: z.number().check(z.nonnegative()),
  created_at: z.string(),
  updated_at: z.string(),
  last_accessed_at: z.nullable(z.string()),
  favorited_at: z.nullable(z.string()),
  is_favorited: z.boolean(),
  content_revision: z.string(),
  origin: z.nullish(
    z.object({
      session_id: z.string(),
      session_name: z.nullish(z.string()),
      url: z.optional(z.string()),
    }),
  ),
  thumbnail: z.nullish(thumbnailSchema),
  capabilities: capabilitiesSchema,
  target_url: z.optional(z.string().check(z.refine(isSafeArtifactLinkUrl))),
  source_resource_id: z.optional(z.string()),
  external_org_id: z.optional(z.string()),
});

export const listRequestSchema = z.object({
  tab: z._default(z.enum(['mine', 'favorites']), 'mine'),
  query: z._default(z.string().check(z.maxLength(400)), ''),
  /** An empty list selects every category. */
  categories: z._default(z.array(categorySchema), []),
  filesOnly: z._default(z.boolean(), false),
  includeExternal: z._default(z.boolean(), true),
  includePageApps: z._default(z.boolean(), false),
  sort: z._default(z.enum(['newest', 'oldest', 'recent', 'recentAscending']), 'newest'),
  sortBy: z.optional(z.enum(['updatedAt', 'lastOpenedAt', 'createdAt', 'size'])),
  sortOrder: z.optional(z.enum(['asc', 'desc'])),
});

export type ArtifactCategory = z.infer<typeof categorySchema>;
export type ArtifactReference = z.infer<typeof artifactReferenceSchema>;
export type ArtifactRecord = z.infer<typeof artifactRecordSchema>;
export type ListRequest = z.infer<typeof listRequestSchema>;
export type ListRequestInput = z.input<typeof listRequestSchema>;

/** An artifact as pages show it. */
export interface ArtifactItem extends ArtifactReference {
  id: string;
  name: string;
  category: ArtifactCategory;
  mimeType: string;
  size: number;
  createdAt: string;
  updatedAt: string;
  lastOpenedAt?: string;
  contentRevision: string;
  favorite: boolean;
  origin?: { sessionId: string; title: string; url?: string };
  capabilities: z.infer<typeof capabilitiesSchema>;
  localPath?: string;
  localStatus?: 'available' | 'missing';
  thumbnailStatus?: z.infer<typeof thumbnailSchema>['status'];
  previewPath?: string;
  drivePath?: string;
  pageState?: PageState;
  pageDomain?: string;
  shareUrl?: string;
  targetUrl?: string;
  sourceResourceId?: string;
  externalOrgId?: string;
}

export interface PageState {
  state?: string;
  status?: string;
  banned?: boolean;
  paused?: boolean;
}

export interface ArtifactItemPage {
  items: ArtifactItem[];
  nextCursor?: string;
}

export type ArtifactSource =
  | { kind: 'local'; chatId: string; subChatId: string }
  /** A task in the background, or a web page. */
  | { kind: 'web'; url?: string; taskId: string }
  | { kind: 'unavailable'; reason: 'no-source' | 'task-deleted' };

export function artifactRef({ resourceType, resourceId }: ArtifactReference): ArtifactReference {
  return { resourceType, resourceId };
}

export function artifactIdOf({ resourceType, resourceId }: ArtifactReference): string {
  return `${resourceType}:${resourceId}`;
}

export function isFileArtifact({ resourceType }: { resourceType: string }): boolean {
  return resourceType === 'duxo_file' || resourceType === 'local_file';
}

export function isExternalArtifact({ resourceType }: { resourceType: string }): boolean {
  return externalResourceTypes.some((type) => type === resourceType);
}
