import type { DriveDownload, DriveEntry } from '#shared/spaces/drive.ts';
import { driveFileName } from '#shared/spaces/drive-paths.ts';
import { DriveApiError } from '#shared/spaces/errors.ts';
import type { SpaceDriveContext } from '#shared/spaces/route-request.ts';
import { assertServiceUrl } from '#shared/spaces/service-url.ts';

interface Drive {
  statById: (c: SpaceDriveContext, id: string, signal?: AbortSignal) => Promise<DriveEntry>;
  download: (c: SpaceDriveContext, id: string, signal?: AbortSignal) => Promise<DriveDownload>;
}

interface DownloadGrant extends DriveDownload {
  size: number;
  fileName: string;
  path: string;
  version: string;
}

/**
 * Returns an address from which the file can be downloaded for a while. Fails with "download_version_changed" if the
 * file changes in the meantime, because the address may belong to the newer one.
 */
export async function downloadDriveFile(
  drive: Drive,
  context: SpaceDriveContext,
  id: string,
  signal?: AbortSignal,
  known?: DriveEntry,
): Promise<DownloadGrant> {
  signal?.throwIfAborted();
  const entry = known ?? (await drive.statById(context, id, signal));
  const isFile = entry.type === 'file' || entry.type === 'reference';
  if (entry.id !== id || !isFile) throw new DriveApiError(400, 'not_a_file');
  signal?.throwIfAborted();
  const grant = await drive.download(context, id, signal);
  assertServiceUrl(grant.url);
  signal?.throwIfAborted();
  const current = await drive.statById(context, id, signal);
  signal?.throwIfAborted();
  const hasChanged =
    current.id !== id ||
    current.type !== entry.type ||
    current.version !== entry.version ||
    current.size_bytes !== entry.size_bytes;
  if (hasChanged) throw new DriveApiError(409, 'download_version_changed');
  const { size_bytes: size, path, version } = entry;
  return { ...grant, size, fileName: driveFileName(path), path, version };
}
