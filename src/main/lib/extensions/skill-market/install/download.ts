import { randomUUID } from 'node:crypto';
import { mkdir, stat } from 'node:fs/promises';
import path from 'node:path';
import { downloadToFile } from '#main/lib/system/bounded-body.ts';
import { followRedirects } from '#platform/system/follow-redirects.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { CodedError } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { isNetworkUnavailable } from '../../skill-hub/network-errors.ts';

const loopbackHosts = ['127.0.0.1', '[::1]', 'localhost'];

export const maxPackageBytes = 64 * 1024 * 1024;

interface DownloadOptions {
  fetch: typeof globalThis.fetch;
  log: CategoryLogger;
  maxBytes?: number;
  sha256?: string;
  signal?: AbortSignal;
}

/** Returns the parsed address. Throws unless it is encrypted, or on this computer, and has no credentials. */
export function validateDownloadUrl(address: string): URL {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  const isLocal = url?.protocol === 'http:' && loopbackHosts.includes(url.hostname);
  if (url && (url.protocol === 'https:' || isLocal) && !url.username && !url.password) return url;
  throw new CodedError('DOWNLOAD_ADDRESS_REFUSED');
}

/**
 * Downloads a file, following redirects to other valid addresses. The destination appears only when it is complete and
 * has the right digest.
 */
export async function downloadFile(
  address: string,
  destPath: string,
  options: DownloadOptions,
): Promise<void> {
  try {
    await download(address, destPath, options);
  } catch (error) {
    if (options.signal?.aborted || !isNetworkUnavailable(error)) throw error;
    throw new CodedError('DOWNLOAD_CONNECTION_LOST', { cause: error });
  }
}

async function download(
  address: string,
  destPath: string,
  { fetch, log, maxBytes = maxPackageBytes, sha256, signal }: DownloadOptions,
): Promise<void> {
  log.info('Downloading file', { destPath });
  const response = await requestDownload(address, fetch, signal);
  if (!response.ok) {
    await response.body?.cancel();
    const { status, statusText } = response;
    throw Object.assign(new Error(`Download failed: ${status} ${statusText}`), { status });
  }
  await mkdir(path.dirname(destPath), { recursive: true, mode: 0o700 });
  const temporary = `${destPath}.${randomUUID()}.tmp`;
  await downloadToFile(response, temporary, { maxBytes, sha256 });
  await renameWithRetry(temporary, destPath);
  log.info('Download completed', { destPath, size: (await stat(destPath)).size });
}

/** Returns a market's digest in lower case without its prefix, or undefined if it is not a SHA-256 digest. */
export function normalizePackageHash(hash: string | undefined): string | undefined {
  const digest = hash
    ?.trim()
    .toLowerCase()
    .replace(/^sha256:/, '');
  return digest && /^[\da-f]{64}$/.test(digest) ? digest : undefined;
}

/** Requests a file and follows redirects. `validate` checks each address before it is requested. */
export function requestDownload(
  address: string,
  fetch: typeof globalThis.fetch,
  signal?: AbortSignal,
  validate = validateDownloadUrl,
): Promise<Response> {
  return followRedirects(address, async (next) =>
    fetch(validate(next).href, { redirect: 'manual', signal }),
  );
}
