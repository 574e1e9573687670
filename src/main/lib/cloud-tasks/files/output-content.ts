import { randomUUID } from 'node:crypto';
import { rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { downloadToFile, readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { Lease } from '#main/lib/system/lease.ts';
import type { placeUnderFreeName } from '#main/lib/system/place-new-file.ts';
import { hasErrorCode } from '#shared/errors.ts';
import { CloudTaskError } from '../connection/cloud-task-error.ts';
import type { CloudFileAccess, CloudFileOperation } from './cloud-file-access.ts';
import { readStoredFile, type StoredFile } from './stored-file.ts';

const log = createCategoryLogger('CloudTaskOutput');

type Content = Pick<StoredFile, 'size' | 'sha256'>;

/** Opens the content of a file. Throws `STALE_CONTEXT` if the store has another version than `file`. */
export async function openOutput(
  access: CloudFileAccess,
  operation: Required<CloudFileOperation>,
  file: StoredFile,
): Promise<{ response: Response; content: Content }> {
  const current = await access.run(operation, (client) =>
    readStoredFile(client, file.path, 'download'),
  );
  assertSameVersion(file, current);
  const url = downloadUrl(current.presigned_url);
  return { response: await access.fetchContent(url, operation.lease.signal), content: current };
}

export function assertSameVersion(expected: StoredFile, actual: StoredFile): void {
  const isSame =
    !actual.is_directory &&
    actual.size === expected.size &&
    expected.modified_at !== undefined &&
    actual.modified_at === expected.modified_at;
  if (isSame) return;
  log.warn('Cloud output version changed', {
    expectedSize: expected.size,
    actualSize: actual.size,
    expectedModifiedAt: expected.modified_at,
    actualModifiedAt: actual.modified_at,
  });
  throw new CloudTaskError('STALE_CONTEXT');
}

/** Accepts only a plain HTTPS address. */
export function downloadUrl(address: string | undefined): string {
  const url = address && URL.canParse(address) ? new URL(address) : undefined;
  if (url?.protocol === 'https:' && !url.username && !url.password && !url.port) return url.href;
  log.warn('Cloud output download URL rejected', { protocol: url?.protocol, host: url?.hostname });
  throw new CloudTaskError('CAPABILITY_UNAVAILABLE');
}

/**
 * Saves the content and returns its path. It replaces a file there, which the user has agreed to in the dialog, unless
 * `place` says otherwise. The file appears only when it is complete and the lease has not ended. An error of the disk is
 * thrown as it is.
 */
export async function writeCloudOutput(
  wanted: string,
  response: Response,
  { size, sha256 }: Content,
  lease: Lease,
  place?: typeof placeUnderFreeName,
): Promise<string> {
  const partial = path.join(path.dirname(wanted), `.nuvikwork-download-${randomUUID()}`);
  try {
    await downloadToFile(response, partial, { maxBytes: size, sha256 });
    if ((await stat(partial)).size !== size) throw new CloudTaskError('ARTIFACT_INTEGRITY_FAILED');
    lease.assertCurrent();
    if (place) return await place(partial, wanted);
    await lease.rename(partial, wanted);
    return wanted;
  } catch (error) {
    throw toTransferError(error);
  } finally {
    // On Windows, a virus scanner may still hold it. The download has ended all the same.
    await rm(partial, { force: true }).catch(() => {});
  }
}

export async function readCloudOutput(
  response: Response,
  { size, sha256 }: Content,
): Promise<Uint8Array> {
  const bytes = await readBoundedBody(response, size).catch((error: unknown) => {
    throw toTransferError(error);
  });
  if (bytes.length !== size || (sha256 ?? sha256Hex(bytes)) !== sha256Hex(bytes))
    throw new CloudTaskError('ARTIFACT_INTEGRITY_FAILED');
  return bytes;
}

function toTransferError(error: unknown): unknown {
  if (hasErrorCode(error, 'BODY_TOO_LARGE', 'DOWNLOAD_DIGEST_MISMATCH'))
    return new CloudTaskError('ARTIFACT_INTEGRITY_FAILED');
  // The body of a response throws this when the connection ends.
  return error instanceof TypeError ? new CloudTaskError('NETWORK_UNAVAILABLE') : error;
}
