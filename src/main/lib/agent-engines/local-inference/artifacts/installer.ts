import { chmod, copyFile, link, mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { installFolders, resolveArtifactPaths, resolveInstallRoot } from './artifact-paths.ts';
import { percentOf } from './artifact-progress.ts';
import { type ExtractArchive, extractArtifactArchive, mergeDirectories } from './extraction.ts';
import { isAbort, refuse } from './failures.ts';
import { ensureOwnedRoot, removeOwnedRoot, removeTree } from './install-root.ts';
import {
  modelArtifactFiles,
  runtimeArtifactFiles,
  validateArtifactManifest,
} from './model-manifest.ts';
import { Preparation } from './preparation.ts';
import {
  assertRuntimeLayout,
  expectedExecutable,
  holdsReadyReceipt,
  placeReadyReceipt,
} from './ready-receipt.ts';
import { recoverReplacement, replaceDirectory } from './replace-directory.ts';
import { discardOtherDownloads, stagedPath } from './staging.ts';
import { copyLocalArtifact, downloadArtifact } from './transfer.ts';
import type {
  ArtifactFile,
  ArtifactManifest,
  ArtifactPaths,
  ArtifactProgressEvent,
  InstalledArtifacts,
} from './types.ts';
import {
  assertModelLayout,
  hasExactMarkerFile,
  isPlainDirectoryChain,
  lstatIfPresent,
  verifyArtifactFile,
} from './verification.ts';

interface InstallerOptions {
  /** Model files are looked for here before they are downloaded. By default, earlier ones in the install root are used. */
  modelReuseDirectory?: string;
  /** The minimum interval between two "downloading" events of one artifact. */
  progressIntervalMs?: number;
  fetch?: NetworkFetch;
  extractArchive?: ExtractArchive;
  retryDelaysMs?: readonly number[];
}

/**
 * Owns the folder of the local model: the server's program and the model files. Nothing in it is used before its size and
 * digest have been compared with the manifest.
 */
export class LocalInferenceArtifactInstaller {
  readonly #modelReuseDirectory: string | undefined;
  readonly #progressIntervalMs: number;
  readonly #fetch: NetworkFetch;
  readonly #extractArchive: ExtractArchive;
  readonly #retryDelaysMs: readonly number[] | undefined;
  // A listener cannot break a preparation.
  readonly #progress = new Emitter<ArtifactProgressEvent>(() => {});
  readonly onProgress: (listener: (event: ArtifactProgressEvent) => void) => Dispose =
    this.#progress.on;
  #activeOperation: Preparation | undefined;
  #activeDone: Promise<void> = Promise.resolve();
  #lastProgress: { artifactId: string; stage: string; at: number } | undefined;

  constructor(options: InstallerOptions = {}) {
    const { modelReuseDirectory, progressIntervalMs = 0 } = options;
    if (!Number.isFinite(progressIntervalMs) || progressIntervalMs < 0) {
      throw refuse('Invalid artifact progress interval');
    }
    this.#modelReuseDirectory = modelReuseDirectory && path.resolve(modelReuseDirectory);
    this.#progressIntervalMs = progressIntervalMs;
    this.#fetch = options.fetch ?? ((input, init) => getNetworkRuntime().getFetch()(input, init));
    this.#extractArchive = options.extractArchive ?? extractArtifactArchive;
    this.#retryDelaysMs = options.retryDelaysMs;
  }

  /** Returns the installation of this manifest if it is complete and all of its files verify. */
  async restore(
    manifest: ArtifactManifest,
    installDirectory: string,
    signal?: AbortSignal,
  ): Promise<InstalledArtifacts | undefined> {
    const valid = validateArtifactManifest(manifest);
    const paths = resolveArtifactPaths(valid, installDirectory);
    try {
      if (!(await hasExactMarkerFile(paths.rootDir, signal))) return undefined;
      if (!(await holdsReadyReceipt(paths, valid))) return undefined;
      await assertRuntimeLayout(paths.runtimeRoot, valid, signal);
      await assertModelLayout(valid, installFolders(paths.rootDir).model, signal);
      return { ...paths, manifest: valid };
    } catch (error) {
      // A file that cannot be read is as good as missing: the preparation replaces it.
      if (isAbort(error)) throw error;
      return undefined;
    }
  }

  /**
   * Installs the runtime and the model. What an earlier attempt has received is used. Rejects with an `AbortError` after
   * `cancel` or an abort of the signal.
   */
  async prepare(request: {
    manifest: ArtifactManifest;
    installDirectory: string;
    signal?: AbortSignal;
    /** Runs once, when all downloads are there and the runtime is about to be unpacked. */
    onInstalling?: () => void;
  }): Promise<InstalledArtifacts> {
    if (this.#activeOperation) throw refuse('A preparation of the local model is already running');
    const manifest = validateArtifactManifest(request.manifest);
    const paths = resolveArtifactPaths(manifest, request.installDirectory);
    expectedExecutable(manifest);
    const operation = new Preparation(paths.rootDir, request.signal);
    this.#activeOperation = operation;
    const work = this.#install({ ...paths, manifest }, operation, request.onInstalling);
    this.#activeDone = work.then(
      () => {},
      () => {},
    );
    try {
      return await work;
    } finally {
      operation.dispose();
      this.#activeOperation = undefined;
    }
  }

  /** Pauses the running preparation. A transfer stops at once and goes on after `resume`. */
  pause(): void {
    this.#activeOperation?.pause();
  }

  resume(): void {
    this.#activeOperation?.resume();
  }

  /** Cancels the running preparation and waits until it has ended. */
  async cancel(): Promise<void> {
    this.#activeOperation?.cancel();
    await this.#activeDone;
  }

  /** Deletes the install root. Throws if the directory is not the installer's own. */
  async remove(directory: string): Promise<void> {
    const root = resolveInstallRoot(directory);
    if (this.#activeOperation?.destination === root) await this.cancel();
    await removeOwnedRoot(root);
  }

  /**
   * Places a verified copy of a model file at the target. Uses one that is there already, then an earlier one, and downloads
   * it otherwise.
   */
  async #placeModelFile(
    artifact: ArtifactFile,
    targetPath: string,
    operation: Preparation,
  ): Promise<void> {
    await operation.transfer(async (transferSignal) => {
      if (await this.#reuseModelFile(artifact, targetPath, operation, transferSignal)) return;
      await this.#receive(artifact, targetPath, transferSignal);
    });
  }

  /** Verifies the whole installation, and then declares it ready. */
  async #writeReadyReceipt(
    paths: ArtifactPaths,
    manifest: ArtifactManifest,
    operation: Preparation,
  ): Promise<void> {
    const { signal } = operation;
    await operation.waitWhilePaused();
    await assertRuntimeLayout(paths.runtimeRoot, manifest, signal, () =>
      operation.waitWhilePaused(),
    );
    if (modelArtifactFiles(manifest).length > 1) {
      await assertModelLayout(manifest, installFolders(paths.rootDir).model, signal);
    }
    await placeReadyReceipt(paths, manifest);
    await operation.waitWhilePaused();
  }

  emitProgress(
    { id: artifactId, kind, sizeBytes: totalBytes }: ArtifactFile,
    stage: ArtifactProgressEvent['stage'],
    receivedBytes: number,
  ): void {
    const at = performance.now();
    const last = this.#lastProgress;
    const isPartial = stage === 'downloading' && receivedBytes > 0 && receivedBytes < totalBytes;
    const isRepeated = last?.artifactId === artifactId && last.stage === stage;
    if (isPartial && isRepeated && at - last.at < this.#progressIntervalMs) return;
    this.#lastProgress = { artifactId, stage, at };
    const percent = stage === 'completed' ? 100 : percentOf(receivedBytes, totalBytes);
    this.#progress.emit({ artifactId, kind, stage, receivedBytes, totalBytes, percent });
  }

  async #install(
    installed: InstalledArtifacts,
    operation: Preparation,
    onInstalling: (() => void) | undefined,
  ): Promise<InstalledArtifacts> {
    const { rootDir, runtimeRoot, manifest } = installed;
    const { signal } = operation;
    const folders = installFolders(rootDir);
    await ensureOwnedRoot(rootDir);
    if (!(await isPlainDirectoryChain(rootDir, signal))) {
      throw refuse('Local inference install root must not be reached through links');
    }
    for (const target of [runtimeRoot, folders.model]) await recoverReplacement(target);
    await discardOtherDownloads(folders.staging, manifest);

    const hasRuntime = await holds(assertRuntimeLayout(runtimeRoot, manifest, signal));
    const archives = hasRuntime ? [] : runtimeArtifactFiles(manifest);
    for (const file of archives) {
      const target = await stagedPath(folders.staging, file);
      await operation.transfer((transferSignal) => this.#receive(file, target, transferSignal));
      await this.#complete(file, operation);
    }
    const hasModel = await holds(assertModelLayout(manifest, folders.model, signal));
    for (const file of hasModel ? [] : modelArtifactFiles(manifest)) {
      const target = await stagedPath(folders.staging, file);
      await this.#placeModelFile(file, target, operation);
      await this.#complete(file, operation);
    }

    onInstalling?.();
    const unpacked = hasRuntime
      ? undefined
      : await this.#unpackRuntime(installed, archives, operation);
    await operation.waitWhilePaused();
    // From here on the receipt of an earlier installation would be wrong.
    await rm(folders.receipt, { force: true });
    if (unpacked) await replaceDirectory(unpacked, runtimeRoot);
    if (!hasModel) await replaceDirectory(path.join(folders.staging, 'model'), folders.model);
    await this.#writeReadyReceipt(installed, manifest, operation);
    await removeTree(folders.staging).catch(() => {});
    return installed;
  }

  /** Returns the directory with the verified files of the runtime. */
  async #unpackRuntime(
    { manifest, rootDir }: InstalledArtifacts,
    archives: readonly ArtifactFile[],
    operation: Preparation,
  ): Promise<string> {
    const { signal } = operation;
    const { staging } = installFolders(rootDir);
    const { archive, executableRelativePath, additionalArchives = [] } = manifest.runtime;
    const unpacked = path.join(staging, 'unpacked');
    const additional = path.join(staging, 'additional');
    await removeTree(unpacked);
    await mkdir(unpacked, { recursive: true });
    for (const [index, file] of archives.entries()) {
      await operation.waitWhilePaused();
      this.emitProgress(file, 'extracting', file.sizeBytes);
      const source = await stagedPath(staging, file);
      const format = index === 0 ? archive : (additionalArchives[index - 1]?.archive ?? archive);
      if (index === 0 && format !== 'none') {
        await this.#extractArchive(source, unpacked, format, signal);
        continue;
      }
      await removeTree(additional);
      await mkdir(additional);
      if (format === 'none') {
        const name = index === 0 ? executableRelativePath : file.fileName;
        const target = path.join(additional, name);
        await mkdir(path.dirname(target), { recursive: true });
        await copyFile(source, target);
        await chmod(target, 0o755);
      } else {
        await this.#extractArchive(source, additional, format, signal);
      }
      await mergeDirectories(additional, unpacked, () => operation.waitWhilePaused());
    }
    // An archive with other files must not replace a runtime that works.
    await assertRuntimeLayout(unpacked, manifest, signal, () => operation.waitWhilePaused());
    return unpacked;
  }

  /** Copies or downloads the file, and verifies it. A damaged one is deleted, so that the next attempt starts over. */
  async #receive(artifact: ArtifactFile, target: string, signal: AbortSignal): Promise<void> {
    const onReceived = (bytes: number): void => this.emitProgress(artifact, 'downloading', bytes);
    // What was continued may be the beginning of another version of the file.
    for (let isContinued = Boolean(await lstatIfPresent(target)); ; isContinued = false) {
      if (artifact.sourceUrl.startsWith('file:')) {
        const source = fileURLToPath(artifact.sourceUrl);
        await copyLocalArtifact(source, target, artifact, signal, { onReceived });
      } else {
        await downloadArtifact(artifact, target, signal, {
          fetch: this.#fetch,
          onReceived,
          ...(this.#retryDelaysMs && { retryDelaysMs: this.#retryDelaysMs }),
        });
      }
      this.emitProgress(artifact, 'verifying', artifact.sizeBytes);
      if (await verifyArtifactFile(target, artifact, signal)) return;
      await rm(target, { force: true });
      if (!isContinued) {
        throw refuse(
          `Artifact SHA-256 mismatch for ${artifact.id}: the file is damaged or another one`,
        );
      }
    }
  }

  async #reuseModelFile(
    artifact: ArtifactFile,
    target: string,
    operation: Preparation,
    signal: AbortSignal,
  ): Promise<boolean> {
    if (await verifyArtifactFile(target, artifact, signal)) return true;
    const name = artifact.relativePath ?? artifact.fileName;
    const given = this.#modelReuseDirectory;
    const own = installFolders(operation.destination).model;
    const candidates = given
      ? [path.join(given, name), path.join(given, 'model', name)]
      : [path.join(own, name)];
    for (const candidate of candidates) {
      if (!(await verifyArtifactFile(candidate, artifact, signal))) continue;
      await rm(target, { force: true });
      // Within the install root a second name is enough. Files of others may change later.
      const isLinked =
        !given &&
        (await link(candidate, target).then(
          () => true,
          () => false,
        ));
      if (!isLinked) {
        await copyLocalArtifact(candidate, target, artifact, signal, {
          onReceived: (bytes) => this.emitProgress(artifact, 'copying', bytes),
        });
      }
      if (await verifyArtifactFile(target, artifact, signal)) return true;
      await rm(target, { force: true });
    }
    return false;
  }

  async #complete(file: ArtifactFile, operation: Preparation): Promise<void> {
    await operation.waitWhilePaused();
    this.emitProgress(file, 'completed', file.sizeBytes);
  }
}

/** Returns whether a check passes. An abort is thrown. */
async function holds(check: Promise<void>): Promise<boolean> {
  try {
    await check;
    return true;
  } catch (error) {
    if (isAbort(error)) throw error;
    return false;
  }
}
