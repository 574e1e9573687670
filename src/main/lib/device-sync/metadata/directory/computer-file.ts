import { randomUUID } from 'node:crypto';
import { mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { getOpenApiBaseUrl } from '#main/auth/api/base-urls.ts';
import { createServiceClient, type ServiceClientOptions } from '#main/auth/api/service-client.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { downloadToFile } from '#main/lib/system/bounded-body.ts';
import { getDownloadsDirectory } from '#main/lib/system/downloads-directory.ts';
import { placeUnderFreeName } from '#main/lib/system/place-new-file.ts';
import { ARTIFACT_TRANSFERS_PATH } from '#shared/device-sync/artifact-transfers.ts';

interface ComputerFile {
  taskId: string;
  /** Relative to the task's folder. */
  path: string;
}

interface Options {
  folder?: string;
  fetch?: typeof fetch;
  /** Replaces the signed-in account's session. */
  createSession?: ServiceClientOptions['createSession'];
}

const transferTimeoutMs = 10 * 60_000;
const transferSchema = z.object({ id: z.string(), size_bytes: z.int(), sha256: z.string() });

/** Copies a file of a task on another computer into the downloads folder, and returns its path. */
export async function downloadComputerFile(
  { taskId, path: file }: ComputerFile,
  {
    folder = getDownloadsDirectory(),
    fetch = (...request) => getNetworkRuntime().getFetch()(...request),
    createSession,
  }: Options = {},
): Promise<string> {
  const service = createServiceClient({
    baseUrl: () => getOpenApiBaseUrl(),
    errorCodes: {
      default: 'METADATA_COMMAND_FAILED',
      DEVICE_OFFLINE: 'METADATA_COMPUTER_OFFLINE',
      FILE_NOT_FOUND: 'FILE_NOT_FOUND',
      ARTIFACT_TOO_LARGE: 'FILE_TOO_LARGE',
    },
    timeoutMs: transferTimeoutMs,
    ...(createSession && { createSession }),
  });
  const json = { session_id: taskId, path: file };
  const request = { method: 'POST', path: ARTIFACT_TRANSFERS_PATH, json };
  const { id, size_bytes: maxBytes, sha256 } = await service.call(request, transferSchema);
  // The id is a secret that only the user's devices know.
  const response = await fetch(`${getOpenApiBaseUrl()}${ARTIFACT_TRANSFERS_PATH}/${id}/content`);
  const partial = path.join(folder, `.nuvikwork-download-${randomUUID()}`);
  // A new account has no such folder yet.
  await mkdir(folder, { recursive: true });
  try {
    await downloadToFile(response, partial, { maxBytes, sha256 });
    return await placeUnderFreeName(partial, path.join(folder, path.posix.basename(file)));
  } finally {
    await rm(partial, { force: true });
  }
}
