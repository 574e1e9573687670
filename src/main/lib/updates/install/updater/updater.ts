import { createHash } from 'node:crypto';
import { closeSync, existsSync, fsyncSync, mkdirSync, openSync, renameSync, rmSync } from 'node:fs';
import path from 'node:path';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { compareUpgradeVersions } from '#shared/profile/release-version.ts';
import type { VersionFile, VersionManifest } from '#shared/updates/release.ts';
import type { UpdaterCfg } from '#shared/updates/updater-cfg.ts';
import {
  type UpdaterConfiguration,
  UpdaterMode,
  type UpdaterReport,
} from '#shared/updates/updater-program.ts';
import {
  flushDirectory,
  replaceFileFlushed,
  writeFileFlushed,
  writeWhole,
} from '../../state/flushed-files.ts';
import { enqueueCfgWrite, readUpdaterCfg } from '../../state/updater-cfg.ts';
import { runExclusively } from '../updater-lock.ts';
import {
  deleteVersionDirectory,
  getVersionDirectory,
  INSTALL_RECORD_NAME,
  isVersionReady,
  readInstallRecord,
  revokeInstallRecord,
  STAGING_NAME,
} from '../version-directory.ts';
import { readDeltaContents } from './delta.ts';
import { isDiskFull, requireDiskSpace } from './disk-space.ts';
import { type Download, type DownloadOptions, downloadPackage } from './download.ts';
import { type OpenedPackage, openPackage, readFullContents } from './package-file.ts';

export interface UpdaterDeps {
  /** The key of those who may publish releases (PEM). */
  publicKey: string;
  report: (report: UpdaterReport) => void;
  log: CategoryLogger;
  platform?: string;
  arch?: string;
  retryDelaysMs?: DownloadOptions['retryDelaysMs'];
}

/** The largest package that is downloaded when the update service names no size. */
const maxPackageBytes = 2 * 1024 ** 3;
const progressIntervalMs = 200;
/** An updater that still works may be loading the same version for an earlier run of the application. */
const installationMs = 60 * 60_000;
const downloadsName = '.downloads';

/**
 * Installs or activates a version beside the running one. After an interruption at any moment, the launcher starts the
 * old or the new version, and the next run completes the update.
 */
export class Updater {
  readonly #configuration: UpdaterConfiguration;
  readonly #root: string;
  readonly #deps: UpdaterDeps;
  readonly #platform: string;
  #lastProgressAt = 0;

  constructor(configuration: UpdaterConfiguration, deps: UpdaterDeps) {
    this.#configuration = configuration;
    this.#root = configuration.install_root;
    this.#deps = deps;
    this.#platform = deps.platform ?? process.platform;
  }

  /** Returns whether the version is installed, and writes the completion marker. */
  async run(): Promise<boolean> {
    const { report, log } = this.#deps;
    const { mode, direct_install_version: version = '' } = this.#configuration;
    try {
      getVersionDirectory(this.#root, version);
      const isInstallation =
        mode === UpdaterMode.DirectInstall || mode === UpdaterMode.DirectInstallDelta;
      const work = async (): Promise<true> => {
        if (isInstallation) await this.#install(version);
        else await this.#finalize(version);
        return true;
      };
      // A restart need not wait for the updater that loads a still newer version.
      const done =
        (!isInstallation && this.#isCurrent(version)) ||
        (await runExclusively(this.#root, log, work, isInstallation ? installationMs : undefined));
      // The other updater answers for its own attempt.
      if (!done) throw new Error('Another updater is already installing');
      this.#writeCompletionMarker('success');
      report({ type: 'installed', version });
      return true;
    } catch (error) {
      log.error('Failed to update', error);
      this.#writeCompletionMarker('failure');
      report({ type: 'failed', message: errorMessage(error) });
      return false;
    }
  }

  async #install(version: string): Promise<void> {
    const { current_version: running, is_rollback: isRollback } = this.#configuration;
    if (version === running) throw new Error(`Version ${version} is already running`);
    if (!isRollback && compareUpgradeVersions(version, running) < 0)
      throw new Error(`Version ${version} is older than the running one`);
    if (!this.#isInstalled(version)) {
      await this.#changeCfg((old) => ({
        ...old,
        // The launcher must not look for a version that is being replaced.
        currentVersion: old.currentVersion === version ? running : (old.currentVersion ?? running),
        installingVersions: [...without(old.installingVersions, version), version],
      }));
      try {
        await this.#place(version);
      } finally {
        rmSync(path.join(this.#root, STAGING_NAME), { recursive: true, force: true });
      }
    }
    // On macOS the version becomes the current one when the application has quit.
    const isStaged = this.#platform === 'darwin';
    await this.#changeCfg((old) => ({
      ...old,
      ...(isStaged ? { stagedVersion: version } : { currentVersion: version }),
      installingVersions: without(old.installingVersions, version),
      pendingCleanup: without(old.pendingCleanup, version),
    }));
    rmSync(path.join(this.#root, downloadsName), { recursive: true, force: true });
  }

  async #finalize(version: string): Promise<void> {
    if (!this.#isInstalled(version)) {
      if (this.#configuration.mode === UpdaterMode.DirectInstallFinalizeStagedOnly)
        throw new Error(`Failed to activate: version ${version} is not staged`);
      await this.#install(version);
    }
    await this.#changeCfg((old) => ({
      ...old,
      currentVersion: version,
      stagedVersion: undefined,
    }));
  }

  #isInstalled(version: string): boolean {
    return (
      !readUpdaterCfg(this.#root)?.installingVersions?.includes(version) &&
      isVersionReady(this.#root, version)
    );
  }

  /** Returns whether the next start runs the version. */
  #isCurrent(version: string): boolean {
    return readUpdaterCfg(this.#root)?.currentVersion === version && this.#isInstalled(version);
  }

  /** Creates the version directory, from the delta if there is one that can be used. */
  async #place(version: string): Promise<void> {
    const { mode } = this.#configuration;
    if (mode === UpdaterMode.DirectInstallDelta) {
      try {
        await this.#placeDelta(version);
        return;
      } catch (error) {
        // The full package needs even more room.
        if (isDiskFull(error)) throw error;
        const reason = errorMessage(error);
        this.#deps.log.warn('Failed to use the delta package', { reason });
        this.#deps.report({ type: 'fallback', reason });
      }
    }
    await this.#placeFull(version);
  }

  async #placeFull(version: string): Promise<void> {
    const {
      direct_install_url: url = '',
      direct_install_size: size,
      direct_install_sha512: sha512 = '',
      direct_install_md5: md5,
    } = this.#configuration;
    const file = await this.#download('full', { url, sha512, md5, size, maxSize: maxPackageBytes });
    const opened = await this.#open(file, version);
    await this.#unpack(opened, readFullContents(file, opened.start));
  }

  async #placeDelta(version: string): Promise<void> {
    const {
      delta_install_url: url = '',
      delta_install_sha512: sha512 = '',
      delta_from_version: from = '',
      // A delta that is larger than the full package would be of no use.
      direct_install_size: maxSize = maxPackageBytes,
    } = this.#configuration;
    const base = readInstallRecord(this.#root, from);
    if (!base) throw new Error(`Version ${from}, to which the delta applies, is not installed`);
    const file = await this.#download('delta', { url, sha512, maxSize });
    const opened = await this.#open(file, version);
    const directory = getVersionDirectory(this.#root, from);
    await this.#unpack(
      opened,
      readDeltaContents({ file, ...opened }, { directory, manifest: base }),
    );
  }

  #download(phase: 'delta' | 'full', download: Download): Promise<string> {
    return downloadPackage(download, {
      // Each keeps its broken download.
      directory: path.join(this.#root, downloadsName, phase),
      onProgress: (transferred, total) => this.#reportProgress(phase, transferred, total),
      retryDelaysMs: this.#deps.retryDelaysMs,
    });
  }

  /** Reads the manifest. Throws unless the package is signed, and made for this installation. */
  async #open(file: string, version: string): Promise<OpenedPackage> {
    const opened = await openPackage(file, this.#deps.publicKey);
    const { manifest } = opened;
    const { release_line: releaseLine = manifest.releaseLine } = this.#configuration;
    const expected = {
      version,
      releaseLine,
      platform: this.#platform,
      arch: this.#deps.arch ?? process.arch,
    };
    for (const [name, value] of Object.entries(expected)) {
      const actual = manifest[name as keyof typeof expected];
      if (actual !== value)
        throw new Error(`The package has the ${name} ${actual} instead of ${value}`);
    }
    return opened;
  }

  async #unpack(
    { manifest, record }: OpenedPackage,
    contents: AsyncIterable<Uint8Array>,
  ): Promise<void> {
    const { version } = manifest;
    const staging = path.join(this.#root, STAGING_NAME);
    // Everything is written and flushed under a name that no launcher starts.
    rmSync(staging, { recursive: true, force: true });
    mkdirSync(staging);
    const directories = await this.#writeFiles(manifest, staging, contents);
    writeFileFlushed(path.join(staging, INSTALL_RECORD_NAME), record);
    for (const directory of directories) flushDirectory(directory);
    // What an interrupted run has left may be incomplete.
    revokeInstallRecord(this.#root, version);
    deleteVersionDirectory(this.#root, version);
    // The rename is on the disk before `updater.cfg` names the version.
    renameSync(staging, getVersionDirectory(this.#root, version));
    flushDirectory(this.#root);
  }

  /** Returns the created directories, deepest first. */
  async #writeFiles(
    { files }: VersionManifest,
    staging: string,
    contents: AsyncIterable<Uint8Array>,
  ): Promise<string[]> {
    const directories = new Set([staging]);
    const reader = new ContentReader(contents);
    const total = files.reduce((sum, { size }) => sum + size, 0);
    requireDiskSpace(staging, total);
    let written = 0;
    for (const file of files) {
      const target = path.join(staging, file.path);
      const missing: string[] = [];
      for (let each = path.dirname(target); !directories.has(each); each = path.dirname(each))
        missing.unshift(each);
      for (const directory of missing) {
        mkdirSync(directory);
        directories.add(directory);
      }
      await writeVerified(target, file, reader);
      written += file.size;
      this.#reportProgress('installing', written, total);
    }
    return [...directories].toReversed();
  }

  /** Reports a few times a second, because every window shows it. */
  #reportProgress(
    phase: 'delta' | 'full' | 'installing',
    transferred: number,
    total: number,
  ): void {
    const now = Date.now();
    if (now - this.#lastProgressAt < progressIntervalMs && transferred < total) return;
    this.#lastProgressAt = now;
    this.#deps.report({ type: 'progress', phase, transferred, total });
  }

  async #changeCfg(change: (cfg: UpdaterCfg) => UpdaterCfg): Promise<void> {
    let reason: string | undefined;
    const isWritten = await enqueueCfgWrite(this.#root, change, (error) => {
      reason = errorCode(error);
    });
    if (!isWritten)
      throw new Error(`Failed to activate: updater.cfg cannot be written (${reason ?? 'unknown'})`);
  }

  #writeCompletionMarker(result: 'success' | 'failure'): void {
    const {
      attempt_id: attemptId,
      completion_marker_path: file,
      release_line: releaseLine,
      direct_install_version: targetVersion,
    } = this.#configuration;
    if (!attemptId || !file) return;
    const marker = { attemptId, releaseLine, targetVersion, completedAt: Date.now(), result };
    try {
      if (existsSync(path.dirname(file))) replaceFileFlushed(file, JSON.stringify(marker));
    } catch (error) {
      this.#deps.log.warn('Failed to write the completion marker', { error: errorMessage(error) });
    }
  }
}

/** Cuts a stream into pieces of given lengths. */
class ContentReader {
  readonly #chunks: AsyncIterator<Uint8Array>;
  #rest: Uint8Array = new Uint8Array();

  constructor(contents: AsyncIterable<Uint8Array>) {
    this.#chunks = contents[Symbol.asyncIterator]();
  }

  /** Returns at least one and at most `length` bytes. Throws at the end of the stream. */
  async read(length: number): Promise<Uint8Array> {
    while (this.#rest.length === 0) {
      const next = await this.#chunks.next();
      if (next.done) throw new Error('The package ends too early; its integrity is broken');
      this.#rest = next.value;
    }
    const part = this.#rest.subarray(0, length);
    this.#rest = this.#rest.subarray(part.length);
    return part;
  }
}

async function writeVerified(
  target: string,
  { path: name, size, sha256, isExecutable }: VersionFile,
  contents: ContentReader,
): Promise<void> {
  const hash = createHash('sha256');
  const descriptor = openSync(target, 'wx', isExecutable ? 0o755 : 0o644);
  try {
    for (let left = size; left > 0;) {
      const part = await contents.read(left);
      left -= part.length;
      hash.update(part);
      writeWhole(descriptor, part);
    }
    fsyncSync(descriptor);
  } finally {
    closeSync(descriptor);
  }
  if (hash.digest('base64') !== sha256) throw new Error(`${name} has a wrong checksum`);
}

function without(versions: readonly string[] | undefined, version: string): string[] {
  return (versions ?? []).filter((each) => each !== version);
}
