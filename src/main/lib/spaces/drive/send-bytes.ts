import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { DriveUpload, DriveUploadTarget } from '#shared/spaces/drive.ts';
import { DriveApiError } from '#shared/spaces/errors.ts';
import { assertServiceUrl } from '#shared/spaces/service-url.ts';
import { projectEdgeHttpFailure, readBoundedFailureText } from '../api/http-failures.ts';
import { readDriveFailure } from './space-drive.ts';

const timeoutMs = 10 * 60_000;

export interface UploadPart {
  offset: number;
  size: number;
  target: DriveUploadTarget;
}

/** Sends bytes to the place that the drive has named. The address itself holds the permission. */
export async function transferSpaceDriveUpload(
  { url, method, headers }: DriveUploadTarget,
  bytes: Uint8Array<ArrayBuffer>,
  {
    fetch,
    log,
    signal,
  }: { fetch: NetworkFetch; log: Pick<CategoryLogger, 'warn'>; signal: AbortSignal },
): Promise<void> {
  assertServiceUrl(url);
  const response = await fetch(url, {
    method,
    headers,
    body: bytes,
    // A redirection could lead the user's file anywhere.
    redirect: 'error',
    signal: AbortSignal.any([signal, AbortSignal.timeout(timeoutMs)]),
  });
  if (response.ok) {
    await response.body?.cancel();
    return;
  }
  const { text } = await readBoundedFailureText(response, signal);
  const failure = projectEdgeHttpFailure(response, text);
  log.warn('Failed to send a part of a file', { status: response.status, ...failure });
  const code = readDriveFailure(parseJson(text)).code ?? 'upload_transfer_failed';
  throw new DriveApiError(response.status, code, failure.requestId);
}

/** Returns the parts that the drive still waits for. */
export function listMissingParts({ size_bytes, upload, multipart }: DriveUpload): UploadPart[] {
  if (upload) return [{ offset: 0, size: size_bytes, target: upload }];
  return (multipart?.parts ?? [])
    .filter(({ is_received }) => !is_received)
    .map((part) => ({ offset: part.offset_bytes, size: part.size_bytes, target: part.upload }));
}
