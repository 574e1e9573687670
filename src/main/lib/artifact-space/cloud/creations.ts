import * as z from 'zod';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import type { NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import { AuthError } from '#main/auth/auth-error.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { hasErrorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { ArtifactApiError, safeCode } from '../artifact-api-error.ts';
import type { ArtifactScope } from './artifact-scope.ts';
import { artifactDownloadUrl } from './cloud-files.ts';

const log = createCategoryLogger('ArtifactSpace');
const maxInputBytes = 16 * 1024;

export const creationIdsSchema = z.object({ ids: z.array(z.string().min(1)).min(1) });
const removalSchema = z.object({ deleted: z.array(z.string()), not_found: z.array(z.string()) });
const listSchema = z.object({
  items: z.array(z.object({ id: z.string(), name: z.string(), type: z.string() })),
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

interface Deps {
  capture: () => ArtifactScope;
  session: (scope: ArtifactScope) => Pick<NuvikWorkApiSession, 'request'>;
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
    const { send, check } = this.#createContext({ ids });
    try {
      const { data, requestId } = await send('delete');
      const error = { status: 502, code: 'INVALID_RESPONSE', requestId };
      const result = removalSchema.safeParse(data).data;
      if (!result) return { deleted: [], not_found: [], unknown: true, error };
      const settled = new Set([...result.deleted, ...result.not_found]);
      return ids.every((id) => settled.has(id)) ? result : { ...result, error };
    } catch (error) {
      check();
      if (error instanceof ArtifactApiError) throw error;
      const failure = classifyFailure(error);
      log.warn('Flicko creations deletion failed', { ...failure });
      if (!(error instanceof ApiHttpError))
        return { deleted: [], not_found: [], unknown: true, error: failure };
      return {
        deleted: [],
        not_found: [],
        ...removalSchema.partial().safeParse(error.payload).data,
        error: failure,
      };
    }
  }

  async #read<Result>(
    operation: string,
    input: object,
    schema: z.ZodType<Result>,
  ): Promise<Result> {
    const { data, requestId } = await this.#createContext(input)
      .send(operation)
      .catch((error: unknown) => {
        if (error instanceof ArtifactApiError) throw error;
        const failure = classifyFailure(error);
        throw new ArtifactApiError(
          failure.status,
          failure.code,
          failure.requestId,
          failure.retryAfterMs,
        );
      });
    const parsed = schema.safeParse(data);
    if (!parsed.success) throw new ArtifactApiError(502, 'INVALID_RESPONSE', requestId);
    return parsed.data;
  }

  #createContext(json: object) {
    if (Buffer.byteLength(JSON.stringify(json)) > maxInputBytes)
      throw new ArtifactApiError(413, 'INVALID_REQUEST');
    const scope = this.#deps.capture();
    const check = (): void => {
      scope.assertCurrent();
      if (!this.#deps.isEnabled()) throw new ArtifactApiError(404, 'PARTNER_CREATIONS_DISABLED');
    };
    check();
    const send = async (operation: string) => {
      const result = await this.#deps
        .session(scope)
        .request({ method: 'POST', path: `/partners/flicko/creations/${operation}`, json });
      check();
      return result;
    };
    return { send, check };
  }
}

function classifyFailure(error: unknown): Failure {
  if (error instanceof AuthError && hasErrorCode(error, 'UNAUTHORIZED', 'INVALID_GRANT'))
    return { status: 401, code: 'UNAUTHORIZED' };
  if (!(error instanceof ApiHttpError)) return { status: 0, code: 'NETWORK_UNAVAILABLE' };
  const { status, payload, requestId, retryAfterMs } = error;
  return {
    status,
    code: safeCode(isRecord(payload) && payload.code) ?? 'REQUEST_FAILED',
    requestId,
    retryAfterMs,
  };
}
