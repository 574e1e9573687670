import { rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { withDeadline } from '#shared/async/deadline.ts';
import { CodedError } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { DownloadInfo } from '../market/records.ts';
import { downloadFile, normalizePackageHash } from '../../skill-market/install/download.ts';

export interface PackageRequest {
  downloadUrl: string;
  /** In bytes, or null if the market does not say. */
  expectedFileSize: number | null;
  /** The SHA-256 digest in hexadecimal. */
  expectedFileHash?: string;
  maxFileSize: number;
  tempDir: string;
  fileName: string;
}

export interface DownloadedPackage {
  file: string;
  /** In bytes. */
  fileSize: number;
}

/** The largest package that may be downloaded. */
export const MAX_PLUGIN_ZIP_SIZE = 128 * 1024 * 1024;

const timeoutMs = 10 * 60_000;

/** Returns the request for an item's package. Throws if the item has no address or names too large a size. */
export function createPackageRequest(
  { downloadUrl, fileSize, fileHash }: Partial<DownloadInfo>,
  tempDir: string,
  fileName = 'package.zip',
): PackageRequest {
  if ((fileSize ?? 0) > MAX_PLUGIN_ZIP_SIZE) throw new CodedError('BODY_TOO_LARGE');
  if (!downloadUrl?.trim()) throw new CodedError('ENTERPRISE_MARKET_DOWNLOAD_URL_MISSING');
  return {
    downloadUrl,
    // Services that do not know the size send 0.
    expectedFileSize: fileSize || null,
    expectedFileHash: normalizePackageHash(fileHash),
    maxFileSize: MAX_PLUGIN_ZIP_SIZE,
    tempDir,
    fileName,
  };
}

/** Downloads a package. Leaves no file if it is too large, incomplete or not the expected one. */
export async function downloadPackageZip(
  request: PackageRequest,
  options: { fetch: typeof globalThis.fetch; log: CategoryLogger },
): Promise<DownloadedPackage> {
  const { downloadUrl, expectedFileSize, expectedFileHash: sha256, maxFileSize } = request;
  const file = path.join(request.tempDir, path.basename(request.fileName));
  const maxBytes = expectedFileSize ?? maxFileSize;
  await withDeadline(timeoutMs, (signal) =>
    downloadFile(downloadUrl, file, { ...options, maxBytes, sha256, signal }),
  );
  const { size: fileSize } = await stat(file);
  if (expectedFileSize !== null && fileSize !== expectedFileSize) {
    await rm(file, { force: true });
    throw new CodedError('DOWNLOAD_DIGEST_MISMATCH');
  }
  return { file, fileSize };
}

/** Returns whether a download failed because its address is no longer valid. */
export function isDownloadUrlExpired(error: unknown): boolean {
  const status = error instanceof Error && 'status' in error ? error.status : undefined;
  return status === 401 || status === 403;
}
