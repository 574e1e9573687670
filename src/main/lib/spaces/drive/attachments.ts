import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { DriveUpload, DriveUploadTarget } from '#shared/spaces/drive.ts';
import { DriveApiError } from '#shared/spaces/errors.ts';
import type { SpaceDriveContext } from '#shared/spaces/route-request.ts';
import { assertDriveUploadSession } from '#shared/spaces/upload-session.ts';
import { createDriveUploadWithConflictRetry } from './conflict-retry.ts';
import { transferSpaceDriveUpload } from './send-bytes.ts';
import type { SpaceDrive } from './space-drive.ts';

interface Deps {
  drive: SpaceDrive;
  /** Throws unless the context's account is signed in. */
  assertDriveContext: (context: SpaceDriveContext) => void;
  fetch: NetworkFetch;
  log: Pick<CategoryLogger, 'warn'>;
}

/** Uploads what only a page has, such as a pasted picture. The page passes it on in parts. */
export class SpaceAttachmentService {
  readonly #deps: Deps;
  /** The parts that are being sent, one for each upload. */
  readonly #transfers = new Map<string, AbortController>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the upload with the path that it has got. */
  async create(
    context: SpaceDriveContext,
    { path, sizeBytes }: { path: string; sizeBytes: number },
    signal?: AbortSignal,
  ): Promise<{ uploadId: string; path: string; session: DriveUpload }> {
    const { drive } = this.#deps;
    const session = await createDriveUploadWithConflictRetry({
      create: (target) =>
        drive.createUpload(context, { path: target, size_bytes: sizeBytes }, signal),
      path,
      signal,
    });
    return { uploadId: session.upload_id, path: session.path, session };
  }

  /** Sends one part, which must be one that the upload has announced. */
  async part(
    context: SpaceDriveContext,
    uploadId: string,
    offset: number,
    base64Data: string,
  ): Promise<void> {
    const { drive, assertDriveContext, fetch, log } = this.#deps;
    const key = keyOf(context, uploadId);
    if (this.#transfers.has(key)) throw new DriveApiError(409, 'upload_part_in_progress');
    const transfer = new AbortController();
    const { signal } = transfer;
    this.#transfers.set(key, transfer);
    try {
      const session = await drive.resumeUpload(context, uploadId, signal);
      signal.throwIfAborted();
      if (session.state !== 'pending') throw new DriveApiError(409, 'upload_not_pending');
      assertDriveUploadSession(session, session.size_bytes);
      const bytes = Uint8Array.from(Buffer.from(base64Data, 'base64'));
      const target = findTarget(session, offset, bytes.length);
      if (!target) throw new DriveApiError(400, 'invalid_upload_part');
      assertDriveContext(context);
      await transferSpaceDriveUpload(target, bytes, { fetch, log, signal });
      assertDriveContext(context);
    } finally {
      this.#transfers.delete(key);
    }
  }

  complete(context: SpaceDriveContext, uploadId: string): Promise<DriveUpload> {
    return this.#deps.drive.completeUpload(context, uploadId);
  }

  cancel(context: SpaceDriveContext, uploadId: string): Promise<DriveUpload> {
    this.#transfers.get(keyOf(context, uploadId))?.abort();
    return this.#deps.drive.cancelUpload(context, uploadId);
  }

  /** Stops all transfers, because their account has left. */
  dispose(): void {
    for (const transfer of this.#transfers.values()) transfer.abort();
  }
}

function findTarget(
  session: DriveUpload,
  offset: number,
  length: number,
): DriveUploadTarget | undefined {
  if (session.upload_mode === 'single')
    return offset === 0 && length === session.size_bytes ? session.upload : undefined;
  return session.multipart?.parts.find(
    (part) => part.offset_bytes === offset && part.size_bytes === length,
  )?.upload;
}

function keyOf({ scope, spaceId }: SpaceDriveContext, uploadId: string): string {
  return JSON.stringify([scope.userId, scope.orgId, spaceId, uploadId]);
}
