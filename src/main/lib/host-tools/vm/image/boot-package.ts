import { existsSync } from 'node:fs';
import { cp, mkdir, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { VmLayout } from '../vm-layout.ts';
import { bootFileNames, readyFileName, versionFileName, type VmWorkspace } from './vm-workspace.ts';

const BOOT_SERVICES_REQUIRED_ENTRIES = ['install.sh', 'root'];
const bootServiceEntries = [...BOOT_SERVICES_REQUIRED_ENTRIES, 'uninstall.sh'];
/** Links in the tree point into the guest, so they must not be resolved on the host. */
const copyOptions = { recursive: true, verbatimSymlinks: true };

interface Deps {
  layout: VmLayout;
  workspace: VmWorkspace;
  log: CategoryLogger;
}

/** Installs and repairs the kernel and the services that the guest starts. */
export class BootPackage {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Installs the shipped boot package if none is installed, and repairs an incomplete installation. */
  async seedBootFromBundled(): Promise<void> {
    const { layout, workspace } = this.#deps;
    const bundled = layout.getBundledBootDir();
    const isInstalled = bootFileNames.every((name) => workspace.has(name));
    if (!isInstalled && listMissing(bundled, bootFileNames).length === 0) {
      await cp(bundled, layout.getVirtualhostDir(), copyOptions);
      await this.syncBootServices(bundled);
    }
    await this.repairBootServicesIfMissing();
    await this.repairReadyIfComplete();
  }

  /** Replaces the boot services with those of the source. A failure is logged and keeps the old ones. */
  async syncBootServices(sourceDirectory: string): Promise<void> {
    const { layout, log } = this.#deps;
    const target = layout.getBootServicesDir();
    const staging = `${target}.new`;
    try {
      await rm(staging, { recursive: true, force: true });
      await mkdir(staging, { recursive: true });
      for (const name of bootServiceEntries) {
        const source = path.join(sourceDirectory, name);
        if (!existsSync(source)) continue;
        await cp(source, path.join(staging, name), copyOptions);
      }
      await rm(target, { recursive: true, force: true });
      await renameWithRetry(staging, target);
      log.info('syncBootServices: synced boot-services', { sourceDirectory, target });
    } catch (error) {
      log.warn('syncBootServices: failed to sync boot-services', { error: errorMessage(error) });
    }
  }

  async repairBootServicesIfMissing(): Promise<void> {
    const { layout, log } = this.#deps;
    const directory = layout.getBootServicesDir();
    const missing = listMissing(directory, BOOT_SERVICES_REQUIRED_ENTRIES);
    if (missing.length === 0) return;
    const installed = layout.getVirtualhostDir();
    const unavailable = listMissing(installed, BOOT_SERVICES_REQUIRED_ENTRIES);
    if (unavailable.length > 0) {
      log.warn('repairBootServices: installed boot package has no services, cannot repair', {
        directory: installed,
        missing: unavailable,
      });
      return;
    }
    log.info('repairBootServices: boot-services is incomplete, restoring from installed boot', {
      directory,
      missing,
    });
    await this.syncBootServices(installed);
  }

  /** Restores the ready marker and the version file of an otherwise complete image. */
  async repairReadyIfComplete(): Promise<void> {
    const { layout, workspace, log } = this.#deps;
    const manifest = await workspace.readLocalManifest();
    if (!manifest?.disk_md5 || !workspace.hasCriticalFiles()) return;
    const contents = { [readyFileName]: '', [versionFileName]: manifest.version };
    for (const [name, content] of Object.entries(contents)) {
      if (workspace.has(name)) continue;
      await writeFile(layout.getWorkspacePath(name), content);
      log.info(`seedBootFromBundled: repaired missing ${name}`);
    }
  }
}

function listMissing(directory: string, names: readonly string[]): string[] {
  return names.filter((name) => !existsSync(path.join(directory, name)));
}
