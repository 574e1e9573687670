import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  calculateArtifactDigest,
  DEPLOYMENT_METADATA_FILE,
  type FileSystem,
  readArtifactVersion,
} from './artifact.ts';
import {
  createDeploymentMetadata,
  type DeploymentJournal,
  type InstallSourceState,
  parseDeploymentJournal,
  parseDeploymentMetadata,
} from './deployment-records.ts';

export interface DeploymentDeps {
  fileSystem: FileSystem;
  /** Returns the folder of the packaged extension. */
  getArtifactPath: () => string;
  /** Returns the folder from which the user's browser loads the extension. */
  getInstallPath: () => string;
  getUserDataPath: () => string;
  createInstallSourceId: () => string;
  track: (event: { event_type: string; [field: string]: unknown }) => void;
  showInFolder: (file: string) => Promise<void>;
  logger: CategoryLogger;
}

export interface PublishedDeployment {
  version: string;
  installSourceId: string;
}

export type RevealResult =
  | { success: true }
  | { success: false; reason: 'not_found' }
  | { success: false; reason: 'open_failed'; error: string };

/** Keeps a copy of the browser extension where the user's browser can load it. */
export class ExtensionDeployment {
  readonly #deps: DeploymentDeps;
  readonly #running = new SingleFlight<'deploy', void>();
  #published: PublishedDeployment | undefined;

  constructor(deps: DeploymentDeps) {
    this.#deps = deps;
  }

  /** Returns the installed copy, once it has been checked. */
  getPublishedExtensionDeployment(): PublishedDeployment | undefined {
    return this.#published;
  }

  /** Installs the extension, or replaces a copy that differs from the packaged one. */
  deployChromeExtension(reason: 'startup' | 'connector_provider'): Promise<void> {
    return this.#running.run('deploy', async () => {
      const { track, logger } = this.#deps;
      try {
        await this.#recover();
        const outcome = await this.#update();
        track({ event_type: 'browser_extension_deployment', reason, outcome });
        logger.info('Browser extension deployed', { reason, outcome, ...this.#published });
      } catch (error) {
        const code = errorCode(error) ?? 'UNKNOWN';
        track({ event_type: 'browser_extension_deployment', reason, outcome: 'failed', code });
        // The browser must not be left without the copy that it had. If this fails too, the next start does it.
        await this.#recover().catch(() => {});
        throw error;
      }
    });
  }

  /** Shows the installed copy in the system's file manager. */
  async revealChromeExtensionInstallFolder(): Promise<RevealResult> {
    const { fileSystem, getInstallPath, showInFolder, logger } = this.#deps;
    const folder = getInstallPath();
    try {
      const status = await this.#ifPresent(fileSystem.lstat(folder));
      if (!status) return { success: false, reason: 'not_found' };
      if (!status.isDirectory()) {
        const error = 'Extension install path is not a directory';
        return { success: false, reason: 'open_failed', error };
      }
      await showInFolder(folder);
      return { success: true };
    } catch (failure) {
      const error = errorMessage(failure);
      logger.warn('Failed to reveal Chrome extension install folder', { path: folder, error });
      return { success: false, reason: 'open_failed', error };
    }
  }

  async #update(): Promise<'unchanged' | 'installed' | 'updated'> {
    const { fileSystem, getArtifactPath, getInstallPath, createInstallSourceId } = this.#deps;
    const artifact = getArtifactPath();
    const target = getInstallPath();
    const version = await readArtifactVersion(fileSystem, artifact);
    const digest = await calculateArtifactDigest(fileSystem, artifact);
    const hadTarget = (await this.#ifPresent(fileSystem.lstat(target))) !== undefined;
    const installSourceId = hadTarget ? await this.#readCurrentCopy(target, digest) : undefined;
    if (installSourceId !== undefined) {
      this.#published = { version, installSourceId };
      return 'unchanged';
    }

    const { next, previous } = this.#paths;
    await this.#writeJournal({ phase: 'preparing', hadTarget });
    await fileSystem.rm(next, { recursive: true, force: true });
    await fileSystem.cp(artifact, next, { recursive: true });
    if ((await calculateArtifactDigest(fileSystem, next)) !== digest) {
      throw new Error('The copied browser extension is damaged');
    }
    const state: InstallSourceState = {
      installSourceId: createInstallSourceId(),
      schemaVersion: 1,
    };
    const metadata = createDeploymentMetadata(state);
    await writeFileAtomic(path.join(next, DEPLOYMENT_METADATA_FILE), metadata, { mode: 0o600 });

    await this.#writeJournal({ phase: 'switching', hadTarget });
    if (hadTarget) await this.#rename(target, previous);
    await this.#rename(next, target);
    const recovery = { id: state.installSourceId, saved: hadTarget };
    await this.#writeJournal({ phase: 'committed', hadTarget, recovery });
    this.#published = { version, installSourceId: state.installSourceId };
    await this.#writeJournal({ phase: 'cleaning', hadTarget, recovery });
    await this.#cleanUp();
    return hadTarget ? 'updated' : 'installed';
  }

  /** Returns the id of an installed copy that is whole and current. */
  async #readCurrentCopy(target: string, digest: string): Promise<string | undefined> {
    const { fileSystem } = this.#deps;
    try {
      if ((await calculateArtifactDigest(fileSystem, target)) !== digest) return undefined;
      const file = path.join(target, DEPLOYMENT_METADATA_FILE);
      return parseDeploymentMetadata(await fileSystem.readFile(file, 'utf8')).installSourceId;
    } catch {
      return undefined;
    }
  }

  /** Finishes or takes back a replacement that was interrupted. */
  async #recover(): Promise<void> {
    const { fileSystem, getInstallPath, logger } = this.#deps;
    const { journal: journalFile, previous } = this.#paths;
    const text = await this.#ifPresent(fileSystem.readFile(journalFile, 'utf8'));
    if (text === undefined) return;
    let phase = 'unknown';
    try {
      ({ phase } = parseDeploymentJournal(text));
    } catch (error) {
      logger.warn('Ignoring the damaged deployment journal', { error: errorMessage(error) });
    }
    const hasTarget = await this.#ifPresent(fileSystem.lstat(getInstallPath()));
    const hasPrevious = await this.#ifPresent(fileSystem.lstat(previous));
    // The old copy had been moved away, and the new one was not in its place yet.
    if (!hasTarget && hasPrevious) await this.#rename(previous, getInstallPath());
    logger.info('Recovered an interrupted deployment of the browser extension', { phase });
    await this.#cleanUp();
  }

  async #cleanUp(): Promise<void> {
    const { fileSystem } = this.#deps;
    const { journal, next, previous } = this.#paths;
    for (const leftover of [next, previous]) {
      await fileSystem.rm(leftover, { recursive: true, force: true });
    }
    await fileSystem.rm(journal, { force: true });
  }

  async #writeJournal(entry: Omit<DeploymentJournal, 'schemaVersion'>): Promise<void> {
    const { journal } = this.#paths;
    await this.#deps.fileSystem.mkdir(path.dirname(journal), { recursive: true });
    await writeFileAtomic(journal, JSON.stringify({ schemaVersion: 2, ...entry }));
  }

  #rename(source: string, destination: string): Promise<void> {
    return renameWithRetry(source, destination, undefined, this.#deps.fileSystem.rename);
  }

  /** The copies lie beside the installed one, so that they can be renamed. */
  get #paths() {
    const { getInstallPath, getUserDataPath } = this.#deps;
    return {
      journal: path.join(getUserDataPath(), 'browser-relay', 'deployment-journal.json'),
      next: `${getInstallPath()}.next`,
      previous: `${getInstallPath()}.previous`,
    };
  }

  async #ifPresent<Value>(reading: Promise<Value>): Promise<Value | undefined> {
    try {
      return await reading;
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return undefined;
      throw error;
    }
  }
}
