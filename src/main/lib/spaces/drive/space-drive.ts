import * as z from 'zod';
import type { CategoryLogger } from '#shared/logger.ts';
import { isRecord } from '#shared/json.ts';
import {
  type createDriveUploadSchema,
  driveDownloadSchema,
  driveEntrySchema,
  drivePreviewSchema,
  driveUploadSchema,
} from '#shared/spaces/drive.ts';
import { spaceDrivePath } from '#shared/spaces/drive-paths.ts';
import { DriveApiError } from '#shared/spaces/errors.ts';
import type { SpaceDriveContext, SpaceResponse } from '#shared/spaces/route-request.ts';
import type { SpaceApi, SpaceRequest } from '../api/space-api.ts';
import { driveUploadResponseFields } from './upload-diagnostics.ts';

interface Deps {
  api: Pick<SpaceApi, 'requestSpaceApi'>;
  log: Pick<CategoryLogger, 'info' | 'warn'>;
}

/** Calls the drives of spaces. What a drive refuses is thrown as a `DriveApiError`. */
export class SpaceDrive {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the drive's answer, also if it has refused the request. */
  async requestSpaceDrive(
    context: SpaceDriveContext,
    request: SpaceRequest,
  ): Promise<SpaceResponse> {
    const answer = await this.#deps.api.requestSpaceApi(context.scope, request);
    this.#report(context, request, answer);
    return answer;
  }

  statById(context: SpaceDriveContext, entryId: string, signal?: AbortSignal) {
    return this.#call(context, 'GET', entryRoute(entryId), driveEntrySchema, { signal });
  }

  /** Returns an address from which the file can be loaded for a while. */
  download(context: SpaceDriveContext, entryId: string, signal?: AbortSignal) {
    const route = `${entryRoute(entryId)}/download`;
    return this.#call(context, 'GET', route, driveDownloadSchema, { signal });
  }

  preview(context: SpaceDriveContext, entryId: string, signal?: AbortSignal) {
    const route = `${entryRoute(entryId)}/preview`;
    return this.#call(context, 'GET', route, drivePreviewSchema, { signal });
  }

  createUpload(
    context: SpaceDriveContext,
    body: z.input<typeof createDriveUploadSchema>,
    signal?: AbortSignal,
  ) {
    const route = `${context.collection}/uploads`;
    return this.#call(context, 'POST', route, driveUploadSchema, { body, signal });
  }

  resumeUpload(context: SpaceDriveContext, uploadId: string, signal?: AbortSignal) {
    return this.#call(context, 'GET', uploadRoute(uploadId), driveUploadSchema, { signal });
  }

  /** Resolves once the drive has put the file together, which takes longer than other requests. */
  completeUpload(context: SpaceDriveContext, uploadId: string, signal?: AbortSignal) {
    const route = `${uploadRoute(uploadId)}/complete`;
    const options = { signal, timeoutMs: 180_000 };
    return this.#call(context, 'POST', route, driveUploadSchema, options);
  }

  /** Fails with "upload_not_pending" if the upload has completed before. */
  cancelUpload(context: SpaceDriveContext, uploadId: string) {
    return this.#call(context, 'DELETE', uploadRoute(uploadId), driveUploadSchema);
  }

  async #call<Schema extends z.core.$ZodType>(
    context: SpaceDriveContext,
    method: SpaceRequest['method'],
    route: string,
    schema: Schema,
    options: Pick<SpaceRequest, 'body' | 'signal' | 'timeoutMs'> = {},
  ): Promise<z.output<Schema>> {
    const path = `${spaceDrivePath(context.spaceId)}/${route}`;
    const answer = await this.requestSpaceDrive(context, { method, path, ...options });
    const { ok, status, data, requestId } = answer;
    if (!ok)
      throw new DriveApiError(status, readDriveFailure(data).code ?? 'request_failed', requestId);
    const parsed = z.safeParse(schema, data);
    if (!parsed.success) throw new DriveApiError(502, 'invalid_response', requestId);
    return parsed.data;
  }

  #report(context: SpaceDriveContext, { method, path }: SpaceRequest, answer: SpaceResponse): void {
    const { log } = this.#deps;
    const { ok, status, data, requestId } = answer;
    const [pathname = ''] = path.split('?');
    if (!ok) {
      const failure = { status, requestId, ...readDriveFailure(data) };
      log.warn('Drive API request failed', { method, path: pathname, ...failure });
    }
    const record = driveUploadResponseFields(context, { method, path: pathname }, answer);
    if (record) log[ok ? 'info' : 'warn']('Drive upload API response', record);
  }
}

/** Returns the drive's own explanation of a refusal, if the body has one. */
export function readDriveFailure(data: unknown): { code?: string; message?: string } {
  const { error, message } = isRecord(data) ? data : {};
  return {
    code: typeof error === 'string' ? error : undefined,
    message: typeof message === 'string' ? message : undefined,
  };
}

function entryRoute(entryId: string): string {
  return `entries/${encodeURIComponent(entryId)}`;
}

function uploadRoute(uploadId: string): string {
  return `uploads/${encodeURIComponent(uploadId)}`;
}
