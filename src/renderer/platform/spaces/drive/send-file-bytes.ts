import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import type { SpaceDriveContext } from '#shared/spaces/route-request.ts';
import { assertDriveUploadSession } from '#shared/spaces/upload-session.ts';
import { readBase64 } from '../read-base64.ts';

interface Target {
  drive: RpcApi['collaborationSpace']['drive'];
  context: SpaceDriveContext;
  path: string;
}

/**
 * Uploads a file that only the page has, such as a picture dragged from a website. Returns the path under which it has
 * arrived.
 */
export async function sendFileBytes(
  { drive, context, path }: Target,
  file: File,
  { signal, onSent }: { signal: AbortSignal; onSent: (bytes: number) => void },
): Promise<string> {
  const created = await drive.createUpload.mutate({ context, path, sizeBytes: file.size });
  const { uploadId, session } = created;
  try {
    assertDriveUploadSession(session, file.size);
    const whole = { offset_bytes: 0, size_bytes: file.size, is_received: false };
    const parts = session.multipart?.parts ?? [whole];
    for (const { offset_bytes: offset, size_bytes: size } of parts.filter(isMissing)) {
      signal.throwIfAborted();
      const base64Data = await readBase64(file.slice(offset, offset + size));
      await drive.uploadPart.mutate({ context, uploadId, offset, base64Data }, { signal });
      onSent(size);
    }
    signal.throwIfAborted();
    const { entry } = await drive.completeUpload.mutate({ context, uploadId });
    return entry?.path ?? created.path;
  } catch (error) {
    // The drive drops an abandoned upload by itself after some time.
    await drive.cancelUpload.mutate({ context, uploadId }).catch(() => {});
    throw error;
  }
}

function isMissing({ is_received: isReceived }: { is_received: boolean }): boolean {
  return !isReceived;
}
