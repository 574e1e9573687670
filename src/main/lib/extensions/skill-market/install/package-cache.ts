import { lstat, readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { validateFolderName } from '#shared/skills/skill-records.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { trimText } from '#shared/trim-text.ts';

export interface CacheStats {
  totalPackages: number;
  /** The size of all archives in bytes. */
  totalSize: number;
  skillCount: number;
  packagesBySkill: Record<string, number>;
}

export const temporaryFolderName = '.temp';

/** Keeps downloaded skill packages: a folder for each skill, and in it one for each version. */
export class SkillPackageCache {
  readonly #getDirectory: () => string;
  readonly #log: CategoryLogger;

  constructor({ getDirectory, log }: { getDirectory: () => string; log: CategoryLogger }) {
    this.#getDirectory = getDirectory;
    this.#log = log;
  }

  getPackageCachePath(skillId: string, version: string, downloadUrl: string): string {
    if (!validateFolderName(skillId)) throw new Error(`Invalid skill ID: ${skillId}`);
    const versionFolder = toFileName(version) || 'latest';
    const fileName = extractFilenameFromUrl(downloadUrl);
    return path.join(this.#getDirectory(), skillId, versionFolder, fileName);
  }

  async isPackageCached(file: string): Promise<boolean> {
    const stats = await lstat(file).catch(() => undefined);
    return stats?.isFile() === true && stats.size > 0;
  }

  /** Removes the packages of one skill, or all of them. */
  async clearPackageCache(skillId?: string): Promise<void> {
    const root = this.#getDirectory();
    if (skillId !== undefined) {
      if (!validateFolderName(skillId)) return;
      await remove(path.join(root, skillId));
      this.#log.info('Cleared package cache for skill', { skillId });
      return;
    }
    for (const name of await readdir(root).catch(() => [])) {
      if (name !== temporaryFolderName) await remove(path.join(root, name));
    }
    this.#log.info('Cleared all package cache');
  }

  /** Returns what was counted until the first folder that cannot be read. */
  async getCacheStats(): Promise<CacheStats> {
    const stats: CacheStats = {
      totalPackages: 0,
      totalSize: 0,
      skillCount: 0,
      packagesBySkill: {},
    };
    try {
      for (const skill of await listFolders(this.#getDirectory())) {
        if (skill.name === temporaryFolderName) continue;
        stats.skillCount += 1;
        stats.packagesBySkill[skill.name] = 0;
        for (const version of await listFolders(skill.path)) {
          for (const name of await readdir(version.path)) {
            if (!name.endsWith('.zip')) continue;
            stats.totalSize += (await lstat(path.join(version.path, name))).size;
            stats.totalPackages += 1;
            stats.packagesBySkill[skill.name]! += 1;
          }
        }
      }
    } catch {
      // A missing cache has no packages.
    }
    return stats;
  }
}

/** Returns the last part of the address's path as a safe name of an archive. */
export function extractFilenameFromUrl(address: string): string {
  const last = URL.canParse(address) ? new URL(address).pathname.split('/').at(-1) : '';
  const name = toFileName(last ?? '') || 'package';
  return name.toLowerCase().endsWith('.zip') ? name : `${name}.zip`;
}

function toFileName(text: string): string {
  return trimText(text.replaceAll(/[^\w.%+-]+/g, '-'), /\./).slice(-120);
}

async function listFolders(root: string): Promise<{ name: string; path: string }[]> {
  const entries = await readdir(root, { withFileTypes: true });
  return entries
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => ({ name, path: path.join(root, name) }));
}

async function remove(target: string): Promise<void> {
  await rm(target, { recursive: true, force: true }).catch(() => {});
}
