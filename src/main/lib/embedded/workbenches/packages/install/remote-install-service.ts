import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import path from 'node:path';
import type { DownloadManager } from '#main/lib/host-tools/runtimes/downloads/download-manager.ts';
import { createTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import type { Page } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';
import type { WorkbenchFile, WorkbenchInstallRequest } from '#shared/workbenches/records.ts';
import { captureVadavorInstallOwner, type VadavorInstallOwner } from '../install-owner.ts';
import type { FreshWorkbench } from '../market/market-items.ts';
import { toInstallErrorCode } from './install-outcome.ts';
import { createInstallProgressReporter, type InstallProgressReporter } from './install-progress.ts';
import type { InstallDeps, VadavorLocalInstallService } from './local-install-service.ts';

interface Deps extends InstallDeps {
  local: Pick<
    VadavorLocalInstallService,
    'updateFromLocalZip' | 'assertReplaceable' | 'inspectLocalZip'
  >;
  downloads: Pick<DownloadManager, 'download' | 'cancel'>;
  /** Asks the market for what it offers now. Throws if it does not offer the package to this account. */
  findRelease: (vadavorId: string) => Promise<FreshWorkbench>;
  now?: () => number;
}

interface StagedDownload {
  status: 'downloading' | 'complete';
  cancelRequested: boolean;
  /** The id under which the download manager knows it. */
  downloadKey: string;
  reporter: InstallProgressReporter;
  tempDir: string;
  createdAt: number;
  archive: Promise<Archive>;
  stopWatching?: Dispose;
}

interface Archive {
  release: FreshWorkbench;
  zipPath: string;
}

interface Digests {
  md5?: string;
  sha256?: string;
}

const downloadName = 'package.zip';
const cancellationLifetimeMs = 10 * 60_000;
const maxCancellations = 100;
const stagedLifetimeMs = 30 * 60_000;
const sweepIntervalMs = 5 * 60_000;
const downloadTimeoutMs = 15 * 60_000;
const maxArchiveBytes = 128 * 1024 ** 2;

/** Installs and updates packages of the market. Only the market says where a package is and which digest it has. */
export class VadavorRemoteInstallService {
  readonly #deps: Deps;
  readonly #now: () => number;
  readonly #cancellations = new Map<string, number>();
  readonly #staged = new Map<string, StagedDownload>();
  #sweep: NodeJS.Timeout | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#now = deps.now ?? Date.now;
  }

  /** Installs or updates the version that the user has seen. */
  async installVadavorFromUrl(
    request: WorkbenchInstallRequest & { stagedDownloadId?: string },
  ): Promise<{ vadavorId: string; fromVersion: string; toVersion: string }> {
    const { taskId, vadavorId, version, stagedDownloadId } = request;
    if (stagedDownloadId !== undefined) return this.#installStaged(vadavorId, stagedDownloadId);
    const owner = captureVadavorInstallOwner();
    const { lock } = this.#deps;
    const reporter = await this.#createReporter(taskId, vadavorId);
    return this.#record(vadavorId, reporter, () =>
      lock.run(vadavorId, async () => {
        const tempDir = await createTemporaryDirectory('vadavor-remote-install-');
        try {
          const archive = await this.#fetch({ vadavorId, version, tempDir }, reporter, owner);
          return await this.#install(archive, reporter);
        } finally {
          await removeTemporary(tempDir);
        }
      }),
    );
  }

  /**
   * Downloads a package while the user decides whether to install it. Returns the id of the staged download, which is
   * dropped when the page that asks the user goes.
   */
  async stageVadavorDownload(
    { taskId, vadavorId, version }: WorkbenchInstallRequest,
    page?: Pick<Page, 'onUnloaded'>,
  ): Promise<{ downloadId: string }> {
    const owner = captureVadavorInstallOwner();
    const reporter = await this.#createReporter(taskId, vadavorId);
    const tempDir = await createTemporaryDirectory('vadavor-remote-install-');
    const key = taskKeyOf(owner, taskId);
    const staged: StagedDownload = {
      status: 'downloading',
      cancelRequested: false,
      downloadKey: key,
      reporter,
      tempDir,
      createdAt: this.#now(),
      archive: this.#fetch({ vadavorId, version, tempDir }, reporter, owner),
    };
    staged.stopWatching = page?.onUnloaded(() => void this.#discard(key, staged));
    this.#staged.set(key, staged);
    this.#sweep ??= setInterval(() => this.sweepExpiredStagedDownloads(), sweepIntervalMs).unref();
    try {
      await staged.archive;
      if (staged.cancelRequested) throw new CodedError('VADAVOR_DOWNLOAD_CANCELLED');
      staged.status = 'complete';
      return { downloadId: taskId };
    } catch (error) {
      reporter.fail(toInstallErrorCode(error));
      this.#forget(key);
      await removeTemporary(tempDir);
      throw error;
    }
  }

  /** Waits for a staged download, and says what its package is and what it may reach. */
  async inspectStagedVadavorDownload({
    downloadId,
  }: {
    downloadId: string;
  }): Promise<WorkbenchFile> {
    const staged = this.#staged.get(taskKeyOf(captureVadavorInstallOwner(), downloadId));
    if (!staged) throw new CodedError('VADAVOR_STAGED_DOWNLOAD_NOT_FOUND');
    const { zipPath, release } = await staged.archive;
    return this.#deps.local.inspectLocalZip(zipPath, release.allowedOrigins);
  }

  async discardStagedVadavorDownload({ downloadId }: { downloadId: string }): Promise<void> {
    const key = taskKeyOf(captureVadavorInstallOwner(), downloadId);
    const staged = this.#staged.get(key);
    if (staged) await this.#discard(key, staged);
  }

  sweepExpiredStagedDownloads(): void {
    for (const [key, staged] of Array.from(this.#staged)) {
      if (this.#now() - staged.createdAt >= stagedLifetimeMs) void this.#discard(key, staged);
    }
  }

  /** Downloads an archive into the directory. It must have every digest that the market names. */
  async downloadZip(
    url: string,
    tempDir: string,
    reporter: InstallProgressReporter,
    { md5, sha256 }: Digests,
    owner: VadavorInstallOwner,
  ): Promise<{ zipPath: string; bytesDownloaded: number }> {
    const { downloads, log } = this.#deps;
    owner.assertCurrent();
    assertDownloadUrl(url);
    const taskKey = taskKeyOf(owner, reporter.taskId);
    this.#throwIfCancelled(taskKey);
    const zipPath = path.join(tempDir, downloadName);
    reporter.reportPhase('download', 0);
    const { success, error, bytesDownloaded } = await downloads.download(url, zipPath, {
      downloadId: taskKey,
      silent: true,
      // Addresses of packages may contain a signature.
      privateUrl: true,
      maxBytes: maxArchiveBytes,
      timeout: downloadTimeoutMs,
      ...(md5 !== undefined && { expectedMd5: md5 }),
      ...(sha256 !== undefined && { expectedSha256: sha256 }),
      scene: 'vadavor_install',
      resource: 'vadavor',
      onProgress: ({ percent }) => reporter.reportPhase('download', percent),
    });
    owner.assertCurrent();
    this.#throwIfCancelled(taskKey);
    if (!success) {
      log.warn('Vadavor package download failed', { error });
      const isCancelled = error === 'Download cancelled';
      throw new CodedError(isCancelled ? 'VADAVOR_DOWNLOAD_CANCELLED' : 'VADAVOR_DOWNLOAD_FAILED');
    }
    reporter.reportPhase('download', 100);
    return { zipPath, bytesDownloaded };
  }

  /** Cancels the download of a task, also one that is about to begin. */
  cancelInstallDownload(taskId: string): true {
    const taskKey = taskKeyOf(captureVadavorInstallOwner(), taskId);
    const now = this.#now();
    for (const [key, requestedAt] of Array.from(this.#cancellations)) {
      if (now - requestedAt >= cancellationLifetimeMs) this.#cancellations.delete(key);
    }
    const [oldest] = this.#cancellations.keys();
    if (this.#cancellations.size >= maxCancellations) this.#cancellations.delete(oldest!);
    this.#cancellations.set(taskKey, now);
    this.#deps.downloads.cancel(taskKey);
    return true;
  }

  /** Waits for the download if it is still running. */
  async #installStaged(vadavorId: string, downloadId: string) {
    const key = taskKeyOf(captureVadavorInstallOwner(), downloadId);
    const staged = this.#staged.get(key);
    if (!staged) throw new CodedError('VADAVOR_STAGED_DOWNLOAD_NOT_FOUND');
    const { reporter, tempDir } = staged;
    return this.#record(vadavorId, reporter, async () => {
      const archive = await staged.archive;
      if (archive.release.id !== vadavorId) throw new CodedError('VADAVOR_ID_MISMATCH');
      if (!this.#forget(key)) throw new CodedError('VADAVOR_STAGED_DOWNLOAD_NOT_FOUND');
      try {
        return await this.#install(archive, reporter);
      } finally {
        await removeTemporary(tempDir);
      }
    });
  }

  async #fetch(
    { vadavorId, version, tempDir }: { vadavorId: string; version: string; tempDir: string },
    reporter: InstallProgressReporter,
    owner: VadavorInstallOwner,
  ): Promise<Archive> {
    const release = await this.#findRelease(vadavorId, version);
    const { downloadUrl } = release;
    const { zipPath } = await this.downloadZip(downloadUrl, tempDir, reporter, release, owner);
    return { release, zipPath };
  }

  async #findRelease(vadavorId: string, version: string): Promise<FreshWorkbench> {
    const { registry, local, findRelease } = this.#deps;
    if (registry.get(vadavorId)) await local.assertReplaceable(vadavorId);
    const release = await findRelease(vadavorId);
    if (release.version === version) return release;
    throw new CodedError('VADAVOR_PREVIEW_VERSION_CHANGED');
  }

  #install({ release, zipPath }: Archive, reporter: InstallProgressReporter) {
    const { id: vadavorId, version, allowedOrigins } = release;
    const request = { vadavorId, version, zipPath, allowedOrigins };
    return this.#deps.local.updateFromLocalZip(request, reporter);
  }

  async #createReporter(taskId: string, vadavorId: string): Promise<InstallProgressReporter> {
    const { registry, hub } = this.#deps;
    await registry.init();
    const operation = registry.get(vadavorId) ? 'update' : 'install';
    const request = { taskId: taskId || randomUUID(), vadavorId, operation, withDownload: true };
    return createInstallProgressReporter({ ...request, operation }, hub);
  }

  async #record<Result extends { fromVersion: string; toVersion: string }>(
    vadavorId: string,
    reporter: InstallProgressReporter,
    work: () => Promise<Result>,
  ): Promise<Result> {
    const { track, registry } = this.#deps;
    const operation = registry.get(vadavorId) ? 'update' : 'install';
    const outcome = { operation, vadavorId, source: 'market' } as const;
    try {
      const result = await work();
      const { fromVersion, toVersion } = result;
      track({ ...outcome, fromVersion, toVersion });
      reporter.succeed();
      return result;
    } catch (error) {
      const errorCode = toInstallErrorCode(error);
      track({ ...outcome, errorCode });
      reporter.fail(errorCode);
      throw error;
    }
  }

  #throwIfCancelled(taskKey: string): void {
    if (this.#cancellations.delete(taskKey)) throw new CodedError('VADAVOR_DOWNLOAD_CANCELLED');
  }

  async #discard(key: string, staged: StagedDownload): Promise<void> {
    if (staged.status === 'downloading') {
      staged.cancelRequested = true;
      this.#deps.downloads.cancel(staged.downloadKey);
      return;
    }
    this.#forget(key);
    staged.reporter.fail('VADAVOR_DOWNLOAD_CANCELLED');
    await removeTemporary(staged.tempDir);
  }

  /** Returns false if the download has been installed or discarded. */
  #forget(key: string): boolean {
    this.#staged.get(key)?.stopWatching?.();
    const isKnown = this.#staged.delete(key);
    if (this.#staged.size === 0) {
      clearInterval(this.#sweep);
      this.#sweep = undefined;
    }
    return isKnown;
  }
}

function assertDownloadUrl(address: string): void {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  const isSecure = url?.protocol === 'https:' && !url.username && !url.password;
  if (!isSecure || isLoopbackHost(url.hostname)) {
    throw new CodedError('VADAVOR_DOWNLOAD_URL_INVALID');
  }
}

function taskKeyOf(owner: VadavorInstallOwner, taskId: string): string {
  return `${owner.key}:${taskId}`;
}

async function removeTemporary(directory: string): Promise<void> {
  await rm(directory, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
}
