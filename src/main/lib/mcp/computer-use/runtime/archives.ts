import { copyFile, mkdir, readdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import type { ResourceDownloadFailure } from '#main/lib/observability/resource-download-failure.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { Archive } from '#platform/reader-process/archive.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ComputerUseArtifact } from './artifacts.ts';

type DownloadContext = Pick<ResourceDownloadFailure, 'scene' | 'resource' | 'version'>;

interface Deps {
  machine: { platform: string; arch: string };
  fetch: NetworkFetch;
  delay: (milliseconds: number) => Promise<void>;
  trackFailure: (failure: ResourceDownloadFailure) => void;
  log: CategoryLogger;
}

const maxAttempts = 3;
const baseRetryDelayMs = 1000;
const downloadTimeoutMs = 5 * 60_000;
const maxArchiveBytes = 512 * 1024 ** 2;

/** Loads the runtime's archives from the network or the package. */
export class ArchiveLoader {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the archive. Throws unless it has the pinned digest. */
  async loadVerified(artifact: ComputerUseArtifact, context: DownloadContext): Promise<Buffer> {
    const zip = await this.#loadZipForArtifact(artifact, context);
    if (sha256Hex(zip) === artifact.sha256) return zip;
    const error = new CodedError('DOWNLOAD_DIGEST_MISMATCH');
    this.#track({ ...context, resourceUrl: artifact.url, error, failureType: 'integrity_error' });
    throw error;
  }

  async #loadZipForArtifact(
    { localZipPath, url, version }: ComputerUseArtifact,
    context: DownloadContext,
  ): Promise<Buffer> {
    if (!localZipPath) return this.#fetchZipWithRetry(url, context);
    this.#deps.log.info('computer-use loading offline bundled zip', { localZipPath, version });
    return readFile(localZipPath).catch((error: unknown) => {
      this.#track({ ...context, resourceUrl: localZipPath, error, failureType: 'integrity_error' });
      throw error;
    });
  }

  async #fetchZipWithRetry(url: string, context: DownloadContext): Promise<Buffer> {
    const { delay, log } = this.#deps;
    let error: unknown;
    for (let attempt = 1; attempt <= maxAttempts; attempt++) {
      try {
        return await this.#fetchZip(url);
      } catch (failure) {
        error = failure;
        const fields = { attempt, maxAttempts, url, error: errorMessage(error) };
        log.warn('computer-use download attempt failed', fields);
        if (attempt < maxAttempts)
          await delay(backoffDelay(attempt - 1, { firstMs: baseRetryDelayMs }));
      }
    }
    const counts = { attempts: maxAttempts, maxRetries: maxAttempts };
    this.#track({ ...context, ...counts, resourceUrl: url, error });
    const reason = errorMessage(error) || 'unknown';
    throw new Error(`computer-use 下载失败（已重试 ${maxAttempts} 次）：${reason}，url=${url}`);
  }

  async #fetchZip(url: string): Promise<Buffer> {
    const signal = AbortSignal.timeout(downloadTimeoutMs);
    const response = await this.#deps.fetch(url, { redirect: 'follow', signal });
    if (response.ok) return Buffer.from(await readBoundedBody(response, maxArchiveBytes));
    await response.body?.cancel();
    const { status, statusText } = response;
    throw Object.assign(new Error(`HTTP ${status} ${statusText}`), { status });
  }

  #track(failure: ResourceDownloadFailure): void {
    const { platform, arch } = this.#deps.machine;
    this.#deps.trackFailure({ ...failure, platform, arch });
  }
}

/** Writes the entry with exactly this name to a file. */
export async function extractZipEntry(
  zipBytes: Buffer,
  entryName: string,
  destination: string,
): Promise<void> {
  const archive = await Archive.open(zipBytes);
  const entry = archive.entries.find(({ name }) => name === entryName);
  if (!entry) throw new Error(`zip 内未找到 entry "${entryName}"`);
  await rm(destination, { force: true });
  await archive.unpack(path.dirname(destination), [[entry, path.basename(destination)]]);
}

/** Copies the regular files of a tree. Links and other entries are skipped. */
export async function copyDirRecursive(source: string, destination: string): Promise<void> {
  await mkdir(destination, { recursive: true });
  for (const entry of await readdir(source, { withFileTypes: true })) {
    const [from, to] = [path.join(source, entry.name), path.join(destination, entry.name)];
    if (entry.isDirectory()) await copyDirRecursive(from, to);
    else if (entry.isFile()) await copyFile(from, to);
  }
}
