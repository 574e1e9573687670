import { rm, writeFile } from 'node:fs/promises';
import * as z from 'zod';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { DownloadManager } from '../../runtimes/downloads/download-manager.ts';
import { VmStartError } from '../start-error.ts';
import type { VmLayout } from '../vm-layout.ts';
import type { BootPackage } from './boot-package.ts';
import { installBootLayer, installDiskLayer, layerSchema } from './install-layers.ts';
import {
  bootFileNames,
  type LocalManifest,
  manifestFileName,
  readyFileName,
  versionFileName,
  type VmWorkspace,
} from './vm-workspace.ts';

const artifactSchema = z.object({ boot: layerSchema, disk: layerSchema });
/** The artifacts are keyed by platform and architecture, for example "darwin-arm64". */
const remoteManifestSchema = z.object({
  version: z.string().min(1),
  artifacts: z.record(z.string(), artifactSchema),
});

type Artifact = z.infer<typeof artifactSchema>;
type UpdateScope = 'boot' | 'disk' | 'full';

interface ManifestCheck {
  status: 'idle' | 'checking' | 'needs_update' | 'up_to_date' | 'failed';
  updateScope?: UpdateScope;
  localVersion?: string;
  remoteVersion?: string;
  artifact?: Artifact;
}

interface UpdateState {
  status: 'idle' | 'updating' | 'failed';
  targetVersion?: string;
}

interface Deps {
  layout: VmLayout;
  workspace: VmWorkspace;
  boot: Pick<BootPackage, 'syncBootServices'>;
  downloads: DownloadManager;
  getManifestUrl: () => string;
  fetch: NetworkFetch;
  log: CategoryLogger;
}

const manifestTimeoutMs = 15_000;
const maxManifestBytes = 1024 * 1024;

/** Keeps the installed image at the released version, and downloads only the layers that differ. */
export class VmUpdater {
  readonly #deps: Deps;
  #check: ManifestCheck = { status: 'idle' };
  #update: UpdateState = { status: 'idle' };
  #work: Promise<void> = Promise.resolve();
  #failure: unknown;
  #cancellation = new AbortController();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Checks and updates. Throws unless a usable image is left; without a network the installed one serves. */
  async ensureImage(): Promise<void> {
    const hasEnded = this.#check.status !== 'checking' && this.#update.status !== 'updating';
    if (hasEnded) this.#check = { status: 'idle' };
    this.startManifestCheck();
    await this.#work;
    if (this.startVmUpdate()) await this.#work;
    if (this.#deps.workspace.isReady()) return;
    if (this.#failure instanceof VmStartError) throw this.#failure;
    const reason = errorMessage(this.#failure ?? 'it is incomplete');
    throw new VmStartError('download_failed', `The VM image could not be installed: ${reason}`);
  }

  cancel(): void {
    this.#cancellation.abort();
  }

  getManifestCheckState(): Omit<ManifestCheck, 'artifact' | 'updateScope'> {
    const { status, localVersion, remoteVersion } = this.#check;
    return { status, localVersion, remoteVersion };
  }

  /** Forgets the last check, so that the next start makes another. */
  resetManifestCheckState(): void {
    this.#check = { status: 'idle' };
  }

  startManifestCheck(): void {
    const { log } = this.#deps;
    const { artifact: _artifact, ...state } = this.#check;
    if (state.status !== 'idle') {
      log.info('[UpdateScope] Skipping the manifest check', state);
      return;
    }
    this.#check = { status: 'checking' };
    this.#failure = undefined;
    this.#cancellation = new AbortController();
    this.#work = this.#checkManifest().catch((error: unknown) => {
      log.warn('[UpdateScope] Failed to check the manifest', { error: errorMessage(error) });
      this.#check = { status: 'failed' };
      this.#failure = error;
    });
  }

  /** Returns whether an update runs, be it started now or earlier. */
  startVmUpdate(): boolean {
    const { log } = this.#deps;
    const { status, artifact, remoteVersion = '', updateScope = 'full' } = this.#check;
    if (status !== 'needs_update' || !artifact) {
      log.info('[UpdateScope] No update needed, skipping startVmUpdate');
      return false;
    }
    if (this.#update.status === 'updating') return true;
    this.#update = { status: 'updating', targetVersion: remoteVersion };
    log.info('[UpdateScope] Dispatching the update', {
      targetVersion: remoteVersion,
      updateScope,
      checkStatus: status,
      localVersion: this.#check.localVersion ?? '(unknown)',
    });
    this.#work = this.#install(remoteVersion, artifact, updateScope).catch((error: unknown) => {
      log.error('[UpdateScope] Failed to update the VM', { error: errorMessage(error) });
      this.#update = { status: 'failed', targetVersion: remoteVersion };
      this.#failure = error;
    });
    return true;
  }

  async #checkManifest(): Promise<void> {
    const { layout, workspace, fetch, getManifestUrl } = this.#deps;
    const timeout = AbortSignal.timeout(manifestTimeoutMs);
    const signal = AbortSignal.any([this.#cancellation.signal, timeout]);
    const response = await fetch(getManifestUrl(), { signal });
    if (!response.ok) throw new Error(`HTTP ${response.status} ${response.statusText}`);
    const body = new TextDecoder().decode(await readBoundedBody(response, maxManifestBytes));
    const { version, artifacts } = remoteManifestSchema.parse(JSON.parse(body));
    const target = `${layout.platform}-${layout.arch}`;
    const artifact = artifacts[target];
    if (!artifact) throw new Error(`There is no VM image for ${target}`);
    const local = await workspace.readLocalManifest();
    const updateScope = this.#findScope(local, artifact);
    const status = updateScope ? 'needs_update' : 'up_to_date';
    const versions = { localVersion: local?.version, remoteVersion: version };
    this.#check = { status, updateScope, artifact, ...versions };
  }

  #findScope(local: LocalManifest | undefined, { boot, disk }: Artifact): UpdateScope | undefined {
    const { workspace, layout } = this.#deps;
    const hasBoot =
      local?.boot_md5 === boot.md5 && bootFileNames.every((name) => workspace.has(name));
    const hasDisk = local?.disk_md5 === disk.md5 && workspace.has(layout.diskImageName);
    if (hasBoot) return hasDisk ? undefined : 'disk';
    return hasDisk ? 'boot' : 'full';
  }

  async #install(version: string, artifact: Artifact, scope: UpdateScope): Promise<void> {
    const { layout, workspace, boot, downloads } = this.#deps;
    const directory = layout.getVirtualhostDir();
    const [needsBoot, needsDisk] = [scope !== 'disk', scope !== 'boot'];
    const { ok, required } = await workspace.checkFreeDiskSpace(directory, needsBoot, needsDisk);
    if (!ok) {
      const message = `The VM needs ${Math.ceil(required / 1024 ** 3)} GB of free disk space`;
      throw new VmStartError('insufficient_disk_space', message);
    }
    // Only the layers being replaced are marked as missing, so that an interrupted boot update spares the disk.
    await this.#writeManifest({
      version: this.#check.localVersion ?? version,
      boot_md5: needsBoot ? '' : artifact.boot.md5,
      disk_md5: needsDisk ? '' : artifact.disk.md5,
    });
    await rm(layout.getWorkspacePath(readyFileName), { force: true });
    if (scope === 'full') await workspace.cleanVirtualHostWorkspace();
    else await (needsBoot ? workspace.cleanBootFiles() : workspace.cleanDiskFiles());
    const context = { layout, downloads, signal: this.#cancellation.signal };
    if (needsBoot) {
      await installBootLayer(artifact.boot, context);
      await boot.syncBootServices(directory);
    }
    if (needsDisk) await installDiskLayer(artifact.disk, context);
    await this.#writeManifest({
      version,
      boot_md5: artifact.boot.md5,
      disk_md5: artifact.disk.md5,
    });
    await writeFile(layout.getWorkspacePath(versionFileName), version);
    await writeFile(layout.getWorkspacePath(readyFileName), '');
    this.#check = { status: 'up_to_date', localVersion: version, remoteVersion: version };
    this.#update = { status: 'idle' };
  }

  #writeManifest(manifest: LocalManifest): Promise<void> {
    return writeFileAtomic(
      this.#deps.layout.getWorkspacePath(manifestFileName),
      JSON.stringify(manifest),
    );
  }
}
