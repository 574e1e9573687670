import * as z from 'zod';
import { getOpenApiBaseUrl } from '#main/auth/api/base-urls.ts';
import { createServiceClient, type ServiceClientOptions } from '#main/auth/api/service-client.ts';
import {
  getRemoteFileCache,
  type RemoteFileCache,
} from '#main/lib/files/remote-cache/remote-file-cache.ts';
import { ARTIFACT_TRANSFERS_PATH } from '#shared/device-sync/artifact-transfers.ts';
import { fileNameOf } from '#shared/files/file-name.ts';

interface ComputerFile {
  taskId: string;
  /** Relative to the task's folder. */
  path: string;
}

interface Options {
  cache?: Pick<RemoteFileCache, 'cacheRemoteFile'>;
  /** Replaces the signed-in account's session. */
  createSession?: ServiceClientOptions['createSession'];
}

const transferTimeoutMs = 10 * 60_000;
const transferSchema = z.object({ id: z.string(), sha256: z.string() });

/**
 * Fetches a file of a task on another computer, and returns the path of a copy that viewers can show. Each version of the
 * file has a copy of its own.
 */
export async function copyComputerFile(
  { taskId, path: file }: ComputerFile,
  { cache = getRemoteFileCache(), createSession }: Options = {},
): Promise<string> {
  const service = createServiceClient({
    baseUrl: () => getOpenApiBaseUrl(),
    errorCodes: {
      default: 'METADATA_COMMAND_FAILED',
      unreachable: 'API_UNREACHABLE',
      DEVICE_OFFLINE: 'METADATA_COMPUTER_OFFLINE',
      FILE_NOT_FOUND: 'FILE_NOT_FOUND',
      INVALID_PATH: 'FILE_ACCESS_DENIED',
      ARTIFACT_TOO_LARGE: 'FILE_TOO_LARGE',
    },
    timeoutMs: transferTimeoutMs,
    ...(createSession && { createSession }),
  });
  const json = { session_id: taskId, path: file };
  const request = { method: 'POST', path: ARTIFACT_TRANSFERS_PATH, json };
  const { id, sha256 } = await service.call(request, transferSchema);
  const { filePath } = await cache.cacheRemoteFile({
    // The id is a secret that only the user's devices know.
    url: `${getOpenApiBaseUrl()}${ARTIFACT_TRANSFERS_PATH}/${id}/content`,
    fileName: fileNameOf(file),
    cacheKey: JSON.stringify([taskId, file, sha256]),
    sha256,
  });
  return filePath;
}
