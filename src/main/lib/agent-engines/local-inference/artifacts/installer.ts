import { randomUUID } from 'node:crypto';
import { chmod, copyFile, link, mkdir, readFile, readdir, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { linkedAbort } from '#shared/async/abort.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorCode } from '#shared/errors.ts';
import { installFolders, resolveArtifactPaths, resolveInstallRoot } from './artifact-paths.ts';
import { type ExtractArchive, extractArtifactArchive, mergeDirectories } from './extraction.ts';
import { abortError, assertNotAborted, isAbort, refuse } from './failures.ts';
import {
  isArtifactSet,
  modelArtifactFiles,
  runtimeArtifactFiles,
  validateArtifactManifest,
} from './model-manifest.ts';
import {
  assertRuntimeLayout,
  expectedExecutable,
  holdsReadyReceipt,
  placeReadyReceipt,
} from './ready-receipt.ts';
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
  ownerMarker,
  verifyArtifactFile,
} from './verification.ts';

interface InstallerOptions {
  /** Model files are looked for here before they are downloaded. By default, earlier ones in the install root are used. */
  modelReuseDirectory?: string;
  /** The minimum interval between two "downloading" events of one artifact. */
  progressIntervalMs?: number;
  fetch?: NetworkFetch;
  extractArchive?: ExtractArchive;
  renameDirectory?: (source: string, target: string) => Promise<void>;
  retryDelaysMs?: readonly number[];
}

/** The state of one running preparation. */
export interface Preparation {
  readonly destination: string;
  paused: boolean;
  cancelled: boolean;
  readonly resumeWaiters: Set<() => void>;
  transferController?: AbortController;
  /** The transfer that a pause aborted. It starts again after the pause. */
  pauseAbortedTransfer?: AbortController;
  extractionController?: AbortController;
  /** Ends the verification of installed files, which can take many seconds. */
  readonly verificationController: AbortController;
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
  readonly #renameDirectory: (source: string, target: string) => Promise<void>;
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
    this.#renameDirectory = options.renameDirectory ?? renameWithRetry;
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
    const operation: Preparation = {
      destination: paths.rootDir,
      paused: false,
      cancelled: false,
      resumeWaiters: new Set(),
      verificationController: new AbortController(),
    };
    this.#activeOperation = operation;
    const { signal: outer, onInstalling } = request;
    const { signal } = linkedAbort(outer, operation.verificationController.signal);
    const work = this.#install({ ...paths, manifest }, operation, { signal, onInstalling });
    this.#activeDone = work.then(
      () => {},
      () => {},
    );
    try {
      return await work;
    } finally {
      this.#activeOperation = undefined;
    }
  }

  /** Pauses the running preparation. A transfer stops at once and goes on after `resume`. */
  pause(): void {
    const operation = this.#activeOperation;
    if (!operation || operation.paused || operation.cancelled) return;
    operation.paused = true;
    operation.pauseAbortedTransfer = operation.transferController;
    operation.transferController?.abort(abortError());
  }

  resume(): void {
    const operation = this.#activeOperation;
    if (!operation) return;
    operation.paused = false;
    wake(operation);
  }

  /** Cancels the running preparation and waits until it has ended. */
  async cancel(): Promise<void> {
    const operation = this.#activeOperation;
    if (operation) {
      operation.cancelled = true;
      wake(operation);
      const { transferController, extractionController, verificationController } = operation;
      for (const controller of [transferController, extractionController, verificationController])
        controller?.abort(abortError());
    }
    await this.#activeDone;
  }

  /** Deletes the install root. Throws if the directory is not the installer's own. */
  async remove(directory: string): Promise<void> {
    const root = resolveInstallRoot(directory);
    if (this.#activeOperation?.destination === root) await this.cancel();
    const found = await lstatIfPresent(root);
    if (!found) return;
    if (!found.isDirectory()) throw refuse('Refusing to remove an unowned local inference path');
    if (!(await hasExactMarkerFile(root))) {
      throw refuse('Refusing to remove an unowned local inference directory');
    }
    // The marker goes last, so that an interrupted removal can be repeated.
    for (const name of await readdir(root)) {
      if (name !== ownerMarker.name) await removeTree(path.join(root, name));
    }
    await removeTree(root);
  }

  /** Creates the install root, or takes over an empty one. Throws if it holds files of others. */
  async ensureOwnedRoot(directory: string): Promise<void> {
    const root = resolveInstallRoot(directory);
    const found = await lstatIfPresent(root);
    if (found && !found.isDirectory()) {
      throw refuse('Local inference install root must be a regular directory');
    }
    await mkdir(root, { recursive: true });
    const marker = path.join(root, ownerMarker.name);
    const text = await readFile(marker, 'utf8').catch((error: unknown) => {
      if (errorCode(error) === 'ENOENT') return '';
      throw error;
    });
    if (text === ownerMarker.text) return;
    if (text !== '') throw refuse('Local inference install root has an invalid owner marker');
    const entries = await readdir(root);
    // A crash can leave an empty marker behind.
    if (entries.some((name) => name !== ownerMarker.name)) {
      throw refuse('Local inference install root is not empty and has no owner marker');
    }
    await rm(marker, { force: true });
    await writeFile(marker, ownerMarker.text, { flag: 'wx', mode: 0o600, flush: true });
  }

  /**
   * Places a verified copy of a model file at the target. Uses one that is there already, then an earlier one, and downloads
   * it otherwise.
   */
  async prepareReusableModelArtifact(
    artifact: ArtifactFile,
    targetPath: string,
    operation: Preparation,
    signal?: AbortSignal,
  ): Promise<void> {
    await this.#transfer(operation, signal, async (transferSignal) => {
      if (await this.#reuseModelFile(artifact, targetPath, operation, transferSignal)) return;
      await this.#receive(artifact, targetPath, transferSignal);
    });
  }

  /** Replaces the target directory. After a failure the earlier one is in its place again, or kept at its backup path. */
  async atomicReplaceDirectory(staged: string, target: string): Promise<void> {
    if (!(await lstatIfPresent(target))) {
      await this.#renameDirectory(staged, target);
      return;
    }
    const backup = `${target}.previous-${randomUUID()}`;
    await this.#renameDirectory(target, backup);
    try {
      await this.#renameDirectory(staged, target);
    } catch (error) {
      try {
        await this.#renameDirectory(backup, target);
      } catch (rollbackError) {
        throw new AggregateError(
          [error, rollbackError],
          'Artifact directory publication and rollback failed; the previous directory was retained at its backup path',
        );
      }
      throw error;
    }
    await removeTree(backup).catch(() => {});
  }

  /** Verifies the whole installation, and then declares it ready. */
  async writeReadyReceipt(
    paths: ArtifactPaths,
    manifest: ArtifactManifest,
    operation: Preparation,
    signal?: AbortSignal,
  ): Promise<void> {
    await this.waitWhilePaused(operation, signal);
    await assertRuntimeLayout(paths.runtimeRoot, manifest, signal, () =>
      this.waitWhilePaused(operation, signal),
    );
    if (modelArtifactFiles(manifest).length > 1) {
      await assertModelLayout(manifest, installFolders(paths.rootDir).model, signal);
    }
    await placeReadyReceipt(paths, manifest);
    await this.waitWhilePaused(operation, signal);
  }

  async waitWhilePaused(operation: Preparation, signal?: AbortSignal): Promise<void> {
    assertActive(operation, signal);
    while (operation.paused) {
      await new Promise<void>((resolve) => {
        const settle = (): void => {
          operation.resumeWaiters.delete(settle);
          signal?.removeEventListener('abort', settle);
          resolve();
        };
        operation.resumeWaiters.add(settle);
        signal?.addEventListener('abort', settle, { once: true });
      });
      assertActive(operation, signal);
    }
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

  async extractRuntimeArchive(
    archive: string,
    destination: string,
    format: string,
    operation: Preparation,
    signal?: AbortSignal,
  ): Promise<void> {
    assertActive(operation, signal);
    const controller = new AbortController();
    operation.extractionController = controller;
    const forward = forwardAbort(signal, controller);
    try {
      await this.#extractArchive(archive, destination, format, controller.signal);
      assertActive(operation, signal);
    } finally {
      forward();
      if (operation.extractionController === controller) delete operation.extractionController;
    }
  }

  async mergeRuntimeArchive(
    source: string,
    target: string,
    operation: Preparation,
    signal?: AbortSignal,
  ): Promise<void> {
    await mergeDirectories(source, target, () => this.waitWhilePaused(operation, signal));
  }

  async #install(
    installed: InstalledArtifacts,
    operation: Preparation,
    { signal, onInstalling }: { signal: AbortSignal; onInstalling: (() => void) | undefined },
  ): Promise<InstalledArtifacts> {
    const { rootDir, runtimeRoot, manifest } = installed;
    const folders = installFolders(rootDir);
    await this.ensureOwnedRoot(rootDir);
    if (!(await isPlainDirectoryChain(rootDir, signal))) {
      throw refuse('Local inference install root must not be reached through links');
    }
    for (const target of [runtimeRoot, folders.model]) await this.#recoverPublication(target);
    await discardOtherDownloads(folders.staging, manifest);

    const hasRuntime = await holds(assertRuntimeLayout(runtimeRoot, manifest, signal));
    const archives = hasRuntime ? [] : runtimeArtifactFiles(manifest);
    for (const file of archives) {
      const target = await stagedPath(folders.staging, file);
      await this.#transfer(operation, signal, (transferSignal) =>
        this.#receive(file, target, transferSignal),
      );
      await this.#complete(file, operation, signal);
    }
    const hasModel = await holds(assertModelLayout(manifest, folders.model, signal));
    for (const file of hasModel ? [] : modelArtifactFiles(manifest)) {
      const target = await stagedPath(folders.staging, file);
      await this.prepareReusableModelArtifact(file, target, operation, signal);
      await this.#complete(file, operation, signal);
    }

    onInstalling?.();
    const unpacked = hasRuntime
      ? undefined
      : await this.#unpackRuntime(installed, archives, operation, signal);
    await this.waitWhilePaused(operation, signal);
    // From here on the receipt of an earlier installation would be wrong.
    await rm(folders.receipt, { force: true });
    if (unpacked) await this.atomicReplaceDirectory(unpacked, runtimeRoot);
    if (!hasModel) {
      await this.atomicReplaceDirectory(path.join(folders.staging, 'model'), folders.model);
    }
    await this.writeReadyReceipt(installed, manifest, operation, signal);
    await removeTree(folders.staging).catch(() => {});
    return installed;
  }

  /** Returns the directory with the verified files of the runtime. */
  async #unpackRuntime(
    { manifest, rootDir }: InstalledArtifacts,
    archives: readonly ArtifactFile[],
    operation: Preparation,
    signal: AbortSignal | undefined,
  ): Promise<string> {
    const { staging } = installFolders(rootDir);
    const { archive, executableRelativePath, additionalArchives = [] } = manifest.runtime;
    const unpacked = path.join(staging, 'unpacked');
    const additional = path.join(staging, 'additional');
    await removeTree(unpacked);
    await mkdir(unpacked, { recursive: true });
    for (const [index, file] of archives.entries()) {
      await this.waitWhilePaused(operation, signal);
      this.emitProgress(file, 'extracting', file.sizeBytes);
      const source = await stagedPath(staging, file);
      const format = index === 0 ? archive : (additionalArchives[index - 1]?.archive ?? archive);
      if (index === 0 && format !== 'none') {
        await this.extractRuntimeArchive(source, unpacked, format, operation, signal);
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
        await this.extractRuntimeArchive(source, additional, format, operation, signal);
      }
      await this.mergeRuntimeArchive(additional, unpacked, operation, signal);
    }
    // An archive with other files must not replace a runtime that works.
    await assertRuntimeLayout(unpacked, manifest, signal, () =>
      this.waitWhilePaused(operation, signal),
    );
    return unpacked;
  }

  /** Runs a transfer. One that a pause aborts starts again after the pause. */
  async #transfer(
    operation: Preparation,
    signal: AbortSignal | undefined,
    work: (signal: AbortSignal) => Promise<void>,
  ): Promise<void> {
    for (;;) {
      await this.waitWhilePaused(operation, signal);
      const controller = new AbortController();
      operation.transferController = controller;
      const forward = forwardAbort(signal, controller);
      try {
        await work(controller.signal);
        return;
      } catch (error) {
        assertActive(operation, signal);
        if (operation.pauseAbortedTransfer !== controller || !isAbort(error)) throw error;
      } finally {
        forward();
        if (operation.pauseAbortedTransfer === controller) delete operation.pauseAbortedTransfer;
        if (operation.transferController === controller) delete operation.transferController;
      }
    }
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

  async #complete(
    file: ArtifactFile,
    operation: Preparation,
    signal: AbortSignal | undefined,
  ): Promise<void> {
    await this.waitWhilePaused(operation, signal);
    this.emitProgress(file, 'completed', file.sizeBytes);
  }

  /** Undoes a publication that a crash has interrupted, and removes backups that are no longer needed. */
  async #recoverPublication(target: string): Promise<void> {
    const directory = path.dirname(target);
    const prefix = `${path.basename(target)}.previous-`;
    for (const name of await readdir(directory)) {
      if (!name.startsWith(prefix)) continue;
      const backup = path.join(directory, name);
      if (await lstatIfPresent(target)) await removeTree(backup);
      else await this.#renameDirectory(backup, target);
    }
  }
}

/**
 * Returns a listener that gets the progress of all files of one kind together, if the manifest has several files. Otherwise
 * it gets the events as they are.
 */
export function aggregateArtifactSetProgress(
  manifest: ArtifactManifest,
  listener: (event: ArtifactProgressEvent) => void,
): (event: ArtifactProgressEvent) => void {
  if (!isArtifactSet(manifest)) return listener;
  const received = new Map<string, number>();
  const files = [...runtimeArtifactFiles(manifest), ...modelArtifactFiles(manifest)];
  return (event) => {
    received.set(event.artifactId, event.receivedBytes);
    const ofKind = files.filter(({ kind }) => kind === event.kind);
    const receivedBytes = ofKind.reduce((sum, { id }) => sum + (received.get(id) ?? 0), 0);
    const totalBytes = ofKind.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0);
    const percent = percentOf(receivedBytes, totalBytes);
    listener({ ...event, receivedBytes, totalBytes, percent });
  };
}

/** Removes what was downloaded for another manifest. */
async function discardOtherDownloads(staging: string, manifest: ArtifactManifest): Promise<void> {
  const files = [...runtimeArtifactFiles(manifest), ...modelArtifactFiles(manifest)];
  const kept = new Set(files.map((file) => stagedName(file).toLowerCase()));
  const visit = async (prefix: string): Promise<void> => {
    const entries = await readdir(path.join(staging, prefix), { withFileTypes: true }).catch(
      () => [],
    );
    for (const entry of entries) {
      const name = path.posix.join(prefix, entry.name);
      if (entry.isDirectory()) await visit(name);
      else if (!kept.has(name.toLowerCase())) await removeTree(path.join(staging, name));
    }
  };
  await visit('');
}

/** Returns where the file is downloaded to, and creates the directory. */
async function stagedPath(staging: string, file: ArtifactFile): Promise<string> {
  const target = path.join(staging, stagedName(file));
  if (!(await isPlainDirectoryChain(path.dirname(target), undefined, true))) {
    throw refuse('Local inference staging directory must be a regular directory');
  }
  return target;
}

function stagedName({ kind, relativePath, fileName }: ArtifactFile): string {
  return `${kind}/${relativePath ?? fileName}`;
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

function assertActive(operation: Preparation, signal: AbortSignal | undefined): void {
  if (operation.cancelled) throw abortError();
  assertNotAborted(signal);
}

function wake(operation: Preparation): void {
  for (const waiter of Array.from(operation.resumeWaiters)) waiter();
}

function forwardAbort(signal: AbortSignal | undefined, controller: AbortController): Dispose {
  const forward = (): void => controller.abort(abortError());
  if (signal?.aborted) forward();
  signal?.addEventListener('abort', forward, { once: true });
  return () => signal?.removeEventListener('abort', forward);
}

function percentOf(received: number, total: number): number {
  return Math.min(100, Math.floor((received / total) * 100));
}

async function removeTree(target: string): Promise<void> {
  await rm(target, { recursive: true, force: true, maxRetries: 3 });
}
