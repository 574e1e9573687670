import { cp, lstat, readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { unpackZip } from '#main/lib/system/unpack.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { CodedError } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { findPluginPackageRoot } from '../plugins/package/package-root.ts';
import { readPluginManifest } from '../plugins/package/manifest.ts';
import { assertSharedExtensionPackage } from '../plugins/package/shared-package.ts';
import { assertResourceTree } from '../skills/resource-tree.ts';
import { downloadFile, normalizePackageHash } from '../skill-market/install/download.ts';
import type { CloudPlugin } from './cloud-plugin.ts';

interface Deps {
  getUserDataDirectory: () => string;
  /** Holds the packages of a local catalogue, one folder for each plugin. */
  getLocalPackageDirectory: () => string | undefined;
  fetch: typeof globalThis.fetch;
  log: CategoryLogger;
}

/** The largest package that may be installed, unpacked. */
const packageLimits = { maxEntries: 5000, maxBytes: 128 * 1024 * 1024 };
/** A user who has looked at a plugin usually installs it on the same day. */
const keptMs = 24 * 60 * 60_000;
const unsafeCharacters = /[\\/:"<>|?*\p{Cc}]+/gu;

/** Downloads the packages of market plugins and keeps them, so that a preview and an installation share one. */
export class RemotePluginPackages {
  readonly #deps: Deps;
  readonly #downloads = new KeyedMutex();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get #packagesDirectory(): string {
    return path.join(this.#deps.getUserDataDirectory(), 'Cache', 'plugins', 'packages');
  }

  getRemotePluginPackageCachePath(plugin: CloudPlugin, keyByUrl = false): string {
    const { marketPluginId, fileHash, version, contentUpdatedAt, downloadUrl } = plugin;
    if (!marketPluginId || /[/\\\0]/.test(marketPluginId) || /^\.{1,2}$/.test(marketPluginId)) {
      throw new Error('Invalid market plugin id');
    }
    const tag = fileHash || `${version || 'latest'}-${contentUpdatedAt || 'current'}`;
    return path.join(
      this.#packagesDirectory,
      marketPluginId,
      tag.replaceAll(unsafeCharacters, '-').replace(/^\.+$/, '-'),
      ...(keyByUrl && !fileHash ? [sha256Hex(downloadUrl ?? '')] : []),
      'package.zip',
    );
  }

  /** Puts the package's content into an empty directory and returns the plugin's folder in it. */
  async unpack(plugin: CloudPlugin, directory: string, signal?: AbortSignal): Promise<string> {
    if (plugin.marketSource === 'local') {
      await this.#copyLocal(plugin, directory);
    } else {
      // A preview and an installation may ask at the same time.
      const archive = await this.#downloads.run(plugin.marketPluginId, () =>
        this.#obtain(plugin, signal),
      );
      await unpackZip(archive, directory, packageLimits).catch(async (error: unknown) => {
        // The next attempt downloads it again.
        await rm(archive, { force: true });
        throw error;
      });
    }
    const { pluginRoot } = await findPluginPackageRoot(directory);
    await assertResourceTree(pluginRoot);
    await readPluginManifest(pluginRoot);
    await assertSharedExtensionPackage(pluginRoot, 'plugins');
    return pluginRoot;
  }

  /** Removes the plugin's packages, and those of others that have not been installed in time. */
  async removePackages(pluginId: string): Promise<void> {
    const root = this.#packagesDirectory;
    for (const id of await readdir(root).catch(() => [])) {
      const directory = path.join(root, id);
      const stats = await lstat(directory).catch(() => undefined);
      const isOld = stats !== undefined && Date.now() - stats.mtimeMs > keptMs;
      if (id !== pluginId && !isOld) continue;
      // Another installation may be reading a file, which Windows then refuses to delete.
      await rm(directory, { recursive: true, force: true }).catch(() => {});
    }
  }

  async #obtain(plugin: CloudPlugin, signal: AbortSignal | undefined): Promise<string> {
    const { downloadUrl, fileHash } = plugin;
    const { fetch, log } = this.#deps;
    const file = this.getRemotePluginPackageCachePath(plugin, true);
    const isCached = await lstat(file).then(
      (stats) => stats.isFile(),
      () => false,
    );
    if (isCached) return file;
    if (!downloadUrl) throw new CodedError('PLUGIN_MARKET_NOT_FOUND');
    await this.removePackages(plugin.marketPluginId);
    const sha256 = normalizePackageHash(fileHash);
    await downloadFile(downloadUrl, file, { fetch, log, sha256, signal });
    return file;
  }

  async #copyLocal({ folderName }: CloudPlugin, directory: string): Promise<void> {
    const packages = this.#deps.getLocalPackageDirectory();
    const source = packages && path.join(packages, folderName);
    if (!source || !(await lstat(source).catch(() => undefined))) {
      throw new Error(`Local market plugin package not found: ${folderName}`);
    }
    await cp(source, path.join(directory, folderName), { recursive: true, verbatimSymlinks: true });
  }
}
