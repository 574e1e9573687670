import * as z from 'zod';
import {
  createServiceClient,
  type ServiceClient,
  type ServiceClientOptions,
  type ServiceFailure,
  toApiError,
} from '#main/auth/api/service-client.ts';
import { getNuvikWorkClientHeaders } from '#main/lib/config/product-api/api-config.ts';
import type { ApiRequest } from '#main/lib/config/product-api/send-request.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { resolveArtifactSort } from '#shared/artifact-space/list-rules.ts';
import {
  artifactApiPrefix,
  type ArtifactCategory,
  artifactRecordSchema,
  type ArtifactReference,
  type ListRequest,
  thumbnailSchema,
  wireReferenceSchema,
} from '#shared/artifact-space/records.ts';
import { validItems } from '#shared/valid-items.ts';
import { ArtifactApiError, safeCode } from '../artifact-api-error.ts';
import type { ArtifactScope } from './artifact-scope.ts';

const log = createCategoryLogger('ArtifactSpace');

const recordSchema = z.object(artifactRecordSchema.shape);
const pageSchema = z.object({
  items: validItems(recordSchema),
  has_more: z.boolean(),
  next_cursor: z.string().nullish(),
});
const thumbnailsSchema = z.object({
  items: validItems(
    z.object({
      ...wireReferenceSchema.shape,
      thumbnail: z.nullable(thumbnailSchema),
      error: z.object({ code: z.string(), message: z.string() }).nullish(),
    }),
  ),
});
const fileSchema = z.object({
  path: z.string(),
  is_directory: z.boolean(),
  mime_type: z.string(),
  size: z.number().nonnegative(),
});
const previewSchema = fileSchema.extend({
  presigned_url: z.url(),
  storage_path: z.string().optional(),
  modified_at: z.string().optional(),
});
const fileDetailsSchema = fileSchema.extend({
  id: z.string().optional(),
  created_at: z.string(),
  metadata: z.record(z.string(), z.string()),
});
const uploadSchema = z.object({
  session_id: z.string(),
  path: z.string(),
  size: z.number(),
  total_chunks: z.int(),
  uploaded_chunks: z.array(z.int()),
  state: z.string().optional(),
  status: z.string().optional(),
  result: z.unknown().optional(),
});
const favoriteSchema = z.object({ ...wireReferenceSchema.shape, is_favorited: z.boolean() });
const accessSchema = z.object({
  ...wireReferenceSchema.shape,
  last_accessed_at: z.string().nullable(),
});

interface Options extends Pick<ServiceClientOptions, 'createSession' | 'timeoutMs'> {
  signal?: AbortSignal;
  appModeId?: string;
  /** Throws once the caller no longer wants the result. */
  assertRequestCurrent?: () => void;
}

/** Calls the cloud artifact API for one scope. An error status is thrown as an `ArtifactApiError`. */
export class ArtifactClient {
  readonly #scope: ArtifactScope;
  readonly #options: Options;
  readonly #service: ServiceClient;

  constructor(scope: ArtifactScope, options: Options = {}) {
    const { appModeId = scope.appModeId, createSession, timeoutMs } = options;
    this.#scope = scope;
    this.#options = options;
    this.#service = createServiceClient({
      baseUrl: scope.baseUrl,
      errorCodes: toArtifactError,
      getClientHeaders: () => getNuvikWorkClientHeaders({ appModeId }),
      createSession,
      timeoutMs,
    });
  }

  assertCurrent(): void {
    this.#scope.assertCurrent();
  }

  call<Result>(request: ApiRequest, schema: z.ZodType<Result>): Promise<Result> {
    const { signal, assertRequestCurrent } = this.#options;
    const assertCurrent = (): void => {
      this.assertCurrent();
      assertRequestCurrent?.();
    };
    return this.#service.call({ signal, ...request, assertCurrent }, schema);
  }

  /** Works like `call`, for a path below the file store's prefix. */
  callStore<Result>(
    method: string,
    path: string,
    schema: z.ZodType<Result>,
    rest: Partial<ApiRequest> = {},
  ): Promise<Result> {
    return this.call({ ...rest, method, path: `${artifactApiPrefix}${path}` }, schema);
  }

  list(request: ListRequest, categories: readonly ArtifactCategory[], cursor?: string) {
    const query = {
      category: categories.join(',') || undefined,
      q: request.query || undefined,
      favorite_only: request.tab === 'favorites' || undefined,
      resource_type: request.filesOnly || !request.includeExternal ? 'duxo_file' : undefined,
      ...resolveArtifactSort(request),
      cursor,
      limit: 100,
    };
    return this.callStore('GET', '/artifacts', pageSchema, { query });
  }

  detail(reference: ArtifactReference) {
    return this.callStore('GET', artifactPath(reference), recordSchema);
  }

  remove(reference: ArtifactReference) {
    return this.callStore(
      'DELETE',
      artifactPath(reference),
      z.object({ status: z.enum(['deleted', 'pending']) }),
    );
  }

  thumbnails(references: ArtifactReference[], generate: boolean) {
    return this.callStore(
      'POST',
      `/artifacts/thumbnails/${generate ? 'batch' : 'batch-get'}`,
      thumbnailsSchema,
      toResources(references),
    );
  }

  favorite(reference: ArtifactReference, favorite: boolean) {
    return this.callStore('PUT', `${artifactPath(reference)}/favorite`, favoriteSchema, {
      json: { is_favorited: favorite },
    });
  }

  favorites(references: ArtifactReference[]) {
    return this.callStore(
      'POST',
      '/artifacts/favorites/batch-get',
      z.object({ items: validItems(favoriteSchema) }),
      toResources(references),
    );
  }

  recordAccess(reference: ArtifactReference) {
    return this.callStore('PUT', `${artifactPath(reference)}/access`, accessSchema);
  }

  accesses(references: ArtifactReference[]) {
    return this.callStore(
      'POST',
      '/artifacts/accesses/batch-get',
      z.object({ items: validItems(accessSchema) }),
      toResources(references),
    );
  }

  presign(path: string, mode: 'preview' | 'download') {
    return this.callStore('POST', '/presign', z.object({ url: z.string() }), {
      json: { path, mode },
    });
  }

  ensurePresets() {
    return this.callStore('POST', '/artifacts/presets', z.object({ created: z.boolean() }));
  }

  previewFileByPath(path: string) {
    return this.callStore('GET', filePath(path), previewSchema, { query: { mode: 'preview' } });
  }

  uploadedFileDetails(path: string) {
    return this.callStore('GET', filePath(path), fileDetailsSchema);
  }

  getUpload(uploadSessionId: string) {
    return this.callStore('GET', `/upload/${encodeURIComponent(uploadSessionId)}`, uploadSchema);
  }
}

function toArtifactError(failure: ServiceFailure): Error {
  const { reason, status, requestId, retryAfterMs } = failure;
  if (status === undefined) return toApiError(failure);
  if (reason === 'invalid') return new ArtifactApiError(502, 'INVALID_RESPONSE', requestId);
  const code = typeof failure.code === 'string' ? failure.code : 'REQUEST_FAILED';
  const loggedCode = safeCode(code) ?? 'REQUEST_FAILED';
  log.warn('Artifact API request failed', { status, code: loggedCode, requestId });
  return new ArtifactApiError(status, code, requestId, retryAfterMs);
}

function artifactPath({ resourceType, resourceId }: ArtifactReference): string {
  return `/artifacts/${resourceType}/${encodeURIComponent(resourceId)}`;
}

function filePath(path: string): string {
  return `/files/${encodeURIComponent(path.replace(/^\//, ''))}`;
}

function toResources(references: ArtifactReference[]) {
  const resources = references.map(({ resourceType, resourceId }) => ({
    resource_type: resourceType,
    resource_id: resourceId,
  }));
  return { json: { resources } };
}

/** What every cloud operation starts from. */
export interface CloudAccess {
  capture: () => ArtifactScope;
  client: (scope: ArtifactScope, options?: Options) => ArtifactClient;
}
