import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import { requestDownload } from '#main/lib/extensions/skill-market/install/download.ts';
import { downloadToFile } from '#main/lib/system/bounded-body.ts';
import { createTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { hasErrorCode } from '#shared/errors.ts';
import { TaskPackageDownloadError } from './errors.ts';
import { taskPackageLimits } from './package-archive.ts';
import type { TaskPackageImportOptions, TaskPackageIntegrity, TaskPackageOrigin } from './types.ts';

export interface ResolvedOrigin {
  packagePath: string;
  /** Removes what was downloaded. */
  dispose: () => Promise<void>;
}

type DownloadOptions = Pick<
  TaskPackageImportOptions,
  'expectedIntegrity' | 'reportDownloadProgress' | 'signal'
> & { fetch: typeof globalThis.fetch };

/** The answers of a service that no longer offers a package. */
const inactiveStatuses: readonly number[] = [404, 410];

/** Returns the address. Throws unless it is one of the web without credentials. */
export function parseTaskPackageUrl(text: string): URL {
  const refuse = (why: string): never => {
    throw new TaskPackageDownloadError('PACKAGE_URL_INVALID', why);
  };
  if (!URL.canParse(text)) return refuse('Task package URL is not a valid URL');
  const url = new URL(text);
  if (url.protocol !== 'https:' && url.protocol !== 'http:') {
    return refuse(`Unsupported task package URL protocol: ${url.protocol}`);
  }
  if (url.username || url.password) return refuse('Task package URL must not embed credentials');
  return url;
}

/** Returns the package as a local file, which the caller disposes. */
export async function resolveTaskPackageOrigin(
  origin: TaskPackageOrigin,
  options: DownloadOptions,
): Promise<ResolvedOrigin> {
  if (origin.kind === 'file') return { packagePath: origin.path, dispose: async () => {} };
  const { fetch, signal, expectedIntegrity } = options;
  const response = await requestDownload(origin.url, fetch, signal, (address) => {
    const url = parseTaskPackageUrl(address);
    // Anybody on the way could replace the package.
    if (url.protocol === 'https:' || expectedIntegrity) return url;
    const reason = 'Unencrypted task package URL needs a digest';
    throw new TaskPackageDownloadError('PACKAGE_URL_INVALID', reason);
  });
  if (!response.ok) {
    await response.body?.cancel();
    const message = `Task package download failed: HTTP ${response.status}`;
    if (!inactiveStatuses.includes(response.status)) throw new Error(message);
    throw new TaskPackageDownloadError('PACKAGE_DOWNLOAD_INACTIVE', message);
  }
  const directory = await createTemporaryDirectory('task-package-');
  const dispose = () => rm(directory, { recursive: true, force: true, maxRetries: 3 });
  const packagePath = path.join(directory, 'package.zip');
  try {
    const { maxArchiveBytes } = taskPackageLimits;
    const maxBytes = Math.min(expectedIntegrity?.size ?? maxArchiveBytes, maxArchiveBytes);
    await downloadToFile(withProgress(response, options), packagePath, { maxBytes });
  } catch (error) {
    await dispose();
    if (!hasErrorCode(error, 'BODY_TOO_LARGE')) throw error;
    const message = 'Task package is larger than expected';
    throw new TaskPackageDownloadError('PACKAGE_TOO_LARGE', message, error);
  }
  return { packagePath, dispose };
}

function withProgress(
  response: Response,
  { reportDownloadProgress: report, expectedIntegrity }: DownloadOptions,
): Response {
  if (!report || !response.body) return response;
  let receivedBytes = 0;
  const counter = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, controller) {
      receivedBytes += chunk.length;
      report({ receivedBytes, totalBytes: expectedIntegrity?.size });
      controller.enqueue(chunk);
    },
  });
  return new Response(response.body.pipeThrough(counter));
}

/** Throws `PACKAGE_INVALID` unless the file has the expected size and digest. */
export async function verifyTaskPackageIntegrity(
  packagePath: string,
  { size, sha256 }: TaskPackageIntegrity,
): Promise<void> {
  const hash = createHash('sha256');
  const isComplete = (await stat(packagePath)).size === size;
  if (isComplete) await pipeline(createReadStream(packagePath), hash);
  if (isComplete && hash.digest('hex') === sha256.toLowerCase()) return;
  const message = 'Task package does not match its expected content';
  throw new TaskPackageDownloadError('PACKAGE_INVALID', message);
}
