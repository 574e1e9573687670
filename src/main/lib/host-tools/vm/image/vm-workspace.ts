import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, rm, statfs } from 'node:fs/promises';
import * as z from 'zod';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { VmLayout } from '../vm-layout.ts';

export const bootFileNames = ['vmlinuz', 'initrd'];
export const readyFileName = '.ready';
export const versionFileName = 'VERSION';
export const manifestFileName = 'local-manifest.json';
export const diskArchiveNames = ['disk.zip', 'disk.img.zst', 'disk.vhdx.zst'] as const;
export const bootLayerBytes = 512 * 1024 ** 2;
export const diskLayerBytes = 10 * 1024 ** 3;

const localManifestSchema = z.object({
  version: z.string(),
  boot_md5: z.string(),
  disk_md5: z.string(),
});

export type LocalManifest = z.infer<typeof localManifestSchema>;

interface Deps {
  layout: VmLayout;
  statfs?: (directory: string) => Promise<{ bavail: number; bsize: number }>;
  log: CategoryLogger;
}

/** Reads and cleans the directory that holds the installed image. */
export class VmWorkspace {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns undefined for a missing or invalid manifest, which makes the next update a full download. */
  async readLocalManifest(): Promise<LocalManifest | undefined> {
    const { layout, log } = this.#deps;
    const file = layout.getWorkspacePath(manifestFileName);
    const exists = existsSync(file);
    log.info('[UpdateScope] Reading the local manifest', { exists });
    if (!exists) return undefined;
    try {
      const manifest = localManifestSchema.parse(JSON.parse(await readFile(file, 'utf8')));
      log.info('[UpdateScope] Local manifest', manifest);
      return manifest;
    } catch (error) {
      log.warn('[UpdateScope] Failed to read the local manifest', { error: errorMessage(error) });
      return undefined;
    }
  }

  has(name: string): boolean {
    return existsSync(this.#deps.layout.getWorkspacePath(name));
  }

  hasCriticalFiles(): boolean {
    return [this.#deps.layout.diskImageName, ...bootFileNames].every((name) => this.has(name));
  }

  isReady(): boolean {
    return this.has(readyFileName) && this.hasCriticalFiles();
  }

  /** Passes if the free space cannot be measured, so that this never blocks a download. */
  async checkFreeDiskSpace(
    directory: string,
    needsBoot: boolean,
    needsDisk: boolean,
  ): Promise<{ ok: boolean; free: number; required: number }> {
    const required = (needsBoot ? bootLayerBytes : 0) + (needsDisk ? diskLayerBytes : 0);
    if (required === 0) return { ok: true, free: 0, required };
    await mkdir(directory, { recursive: true });
    try {
      const { bavail, bsize } = await (this.#deps.statfs ?? statfs)(directory);
      return { ok: bavail * bsize >= required, free: bavail * bsize, required };
    } catch (error) {
      const fields = { error: errorMessage(error) };
      this.#deps.log.warn('statfs failed, skipping disk space check', fields);
      return { ok: true, free: 0, required };
    }
  }

  /** Leaves an empty workspace. */
  async cleanVirtualHostWorkspace(): Promise<void> {
    const directory = this.#deps.layout.getVirtualhostDir();
    await mkdir(directory, { recursive: true });
    await this.#remove(await readdir(directory));
  }

  /** Removes everything but the files that the machine boots from and their records. */
  async cleanBootFiles(): Promise<void> {
    const { layout } = this.#deps;
    const directory = layout.getVirtualhostDir();
    if (!existsSync(directory)) return;
    const records = [versionFileName, readyFileName, manifestFileName];
    const kept = new Set([layout.diskImageName, ...bootFileNames, ...records]);
    await this.#remove((await readdir(directory)).filter((name) => !kept.has(name)));
  }

  cleanDiskFiles(): Promise<void> {
    return this.#remove([this.#deps.layout.diskImageName, ...diskArchiveNames]);
  }

  async #remove(names: readonly string[]): Promise<void> {
    const { layout, log } = this.#deps;
    const options = { recursive: true, force: true, maxRetries: 3, retryDelay: 1000 };
    for (const name of names) {
      await rm(layout.getWorkspacePath(name), options).catch((error: unknown) =>
        log.warn('Failed to remove a VM workspace entry', { name, error: errorMessage(error) }),
      );
    }
  }
}
