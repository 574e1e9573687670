import * as z from 'zod';
import type { ApiResult } from '#main/auth/api/api-session.ts';
import {
  createServiceClient,
  type ServiceClientOptions,
  ServiceError,
  type ServiceFailure,
} from '#main/auth/api/service-client.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { validItems } from '#shared/valid-items.ts';
import { ArtifactApiError, safeCode } from '../artifact-api-error.ts';
import type { ArtifactScope } from './artifact-scope.ts';
import { artifactDownloadUrl } from './cloud-files.ts';

const log = createCategoryLogger('ArtifactSpace');
const maxInputBytes = 16 * 1024;

export const creationIdsSchema = z.object({ ids: z.array(z.string().min(1)).min(1) });
const removalSchema = z.object({ deleted: z.array(z.string()), not_found: z.array(z.string()) });
const listSchema = z.object({
  items: validItems(z.object({ id: z.string(), name: z.string(), type: z.string() })),
});
const downloadSchema = z.object({ url: z.string().nullable(), name: z.string() });

interface Failure {
  status: number;
  code: string;
  requestId?: string;
  retryAfterMs?: number;
}

/** `unknown` means that some of the ids may or may not have been deleted. */
export type CreationRemoval = z.infer<typeof removalSchema> & {
  unknown?: boolean;
  error?: Failure;
};

interface Deps extends Pick<ServiceClientOptions, 'createSession'> {
  capture: () => ArtifactScope;
  isEnabled: () => boolean;
}

/** Lists, downloads and deletes what the user has made in the partner's canvas. */
export class FlickoCreations {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  list() {
    return this.#read('list', {}, listSchema);
  }

  /** Returns where a creation can be downloaded, or undefined if it has expired. */
  async resolveDownload(id: string) {
    const { baseUrl } = this.#deps.capture();
    const { url, name } = await this.#read('download', { id }, downloadSchema);
    return url ? { url: artifactDownloadUrl(url, baseUrl), name } : undefined;
  }

  /** Deletes creations. A failed request is reported in the result, because some may be gone all the same. */
  async remove(input: { ids: string[] }): Promise<CreationRemoval> {
    const ids = [...new Set(creationIdsSchema.parse(input).ids)];
    try {
      const { data, requestId } = await this.#send('delete', { ids });
      const error = { status: 502, code: 'INVALID_RESPONSE', requestId };
      const result = removalSchema.safeParse(data).data;
      if (!result) return { deleted: [], not_found: [], unknown: true, error };
      const settled = new Set([...result.deleted, ...result.not_found]);
      return ids.every((id) => settled.has(id)) ? result : { ...result, error };
    } catch (error) {
      if (!(error instanceof ServiceError)) throw error;
      const failure = describeFailure(error.failure);
      log.warn('Flicko creations deletion failed', { ...failure });
      const removed = removalSchema.partial().safeParse(error.failure.payload).data;
      const isUnknown = error.failure.status === undefined;
      return {
        deleted: removed?.deleted ?? [],
        not_found: removed?.not_found ?? [],
        ...(isUnknown && { unknown: true }),
        error: failure,
      };
    }
  }

  async #read<Result>(
    operation: string,
    input: object,
    schema: z.ZodType<Result>,
  ): Promise<Result> {
    const { data, requestId } = await this.#send(operation, input).catch((error: unknown) => {
      if (!(error instanceof ServiceError)) throw error;
      const { status, code, requestId: id, retryAfterMs } = describeFailure(error.failure);
      throw new ArtifactApiError(status, code, id, retryAfterMs);
    });
    const parsed = schema.safeParse(data);
    if (!parsed.success) throw new ArtifactApiError(502, 'INVALID_RESPONSE', requestId);
    return parsed.data;
  }

  async #send(operation: string, json: object): Promise<ApiResult> {
    if (Buffer.byteLength(JSON.stringify(json)) > maxInputBytes)
      throw new ArtifactApiError(413, 'INVALID_REQUEST');
    const { capture, isEnabled, createSession } = this.#deps;
    const scope = capture();
    const assertCurrent = (): void => {
      scope.assertCurrent();
      if (!isEnabled()) throw new ArtifactApiError(404, 'PARTNER_CREATIONS_DISABLED');
    };
    const client = createServiceClient({
      baseUrl: scope.baseUrl,
      errorCodes: { default: 'CREATIONS_REQUEST_FAILED' },
      createSession,
    });
    const path = `/partners/flicko/creations/${operation}`;
    return client.send({ method: 'POST', path, json, assertCurrent });
  }
}

function describeFailure(failure: ServiceFailure): Failure {
  const { reason, status = 0, code, requestId, retryAfterMs } = failure;
  if (reason === 'signed-out') return { status: 401, code: 'UNAUTHORIZED' };
  if (reason === 'unreachable') return { status, code: 'NETWORK_UNAVAILABLE' };
  return { status, code: safeCode(code) ?? 'REQUEST_FAILED', requestId, retryAfterMs };
}
