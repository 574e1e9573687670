import { lstat, readdir, stat } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, updateSetting } from '#main/lib/data/settings/settings.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { captureVadavorInstallOwner } from './install-owner.ts';
import {
  type LegacyAccumulator,
  processLegacyManifest,
  readLegacyManifest,
  readWorkbenchPackage,
} from './manifest.ts';
import { getDiscoveryRoots, isSafeVadavorId } from './paths.ts';
import { ensureIdentityVadavorReady } from './install/recovery.ts';
import { getWorkbenchRuntime } from './runtime-port.ts';
import type {
  WorkbenchManifest,
  WorkbenchPackage,
  WorkbenchRegistry,
  WorkbenchRuntimeConfig,
} from './types.ts';

const log = createCategoryLogger('Workbenches');

const switchesSetting = defineSetting({
  key: 'workbenchPackages',
  schema: z.object({
    disabled: z.array(z.string()),
    /** The origins that the market allows each package for signed-in frames. */
    allowedOrigins: z.record(z.string(), z.array(z.string())),
  }),
  default: { disabled: [], allowedOrigins: {} },
  scope: 'identity',
});

/** The packages that come with the application and are started by it. */
export const HOST_VADAVOR_PACKAGES: readonly {
  vadavorId: string;
  mcp?: { serverName: string; eager: boolean };
}[] = [];

interface Found {
  manifest: WorkbenchManifest;
  config: WorkbenchRuntimeConfig;
  directory: string;
}

class PackageRegistry implements WorkbenchRegistry {
  readonly #changes = new Emitter((error) => log.error('A workbench listener failed', error));
  readonly #discoveries = new SingleFlight<string, void>();
  /** Only one identity is active at a time. Its key tells whether the packages are still the right ones. */
  #known: { ownerKey: string; packages: ReadonlyMap<string, WorkbenchPackage> } | undefined;

  readonly onChanged = this.#changes.on;

  async init(): Promise<void> {
    const { key } = captureVadavorInstallOwner();
    if (this.#known?.ownerKey !== key) await this.#discoveries.run(key, () => this.#discover());
  }

  get(vadavorId: string): WorkbenchPackage | undefined {
    return this.#packages.get(vadavorId);
  }

  list(): readonly WorkbenchPackage[] {
    return Array.from(this.#packages.values());
  }

  async refresh(): Promise<void> {
    const { key } = captureVadavorInstallOwner();
    // A discovery that has begun may have read the old version.
    while (this.#discoveries.isRunning(key)) await this.#discoveries.run(key, async () => {});
    await this.#discoveries.run(key, () => this.#discover());
    this.#changes.emit();
  }

  /** Ends a package that is switched off. Throws if the package is not installed. */
  async setEnabled(vadavorId: string, enabled: boolean): Promise<void> {
    await this.init();
    if (!this.get(vadavorId)) throw new CodedError('VADAVOR_NOT_INSTALLED');
    updateSetting(switchesSetting, ({ disabled, ...rest }) => {
      const others = disabled.filter((id) => id !== vadavorId);
      return { ...rest, disabled: enabled ? others : [...others, vadavorId] };
    });
    await this.refresh();
    if (enabled) return;
    await getWorkbenchRuntime()?.teardownVadavorRuntime(vadavorId, { clearPersistedState: false });
  }

  /** Stores what the market allows a package that is being installed, or forgets a package that was removed. */
  setAllowedOrigins(vadavorId: string, origins: readonly string[] | undefined): void {
    updateSetting(switchesSetting, ({ disabled, allowedOrigins }) => {
      const { [vadavorId]: _previous, ...others } = allowedOrigins;
      if (origins) return { disabled, allowedOrigins: { ...others, [vadavorId]: [...origins] } };
      return { disabled: disabled.filter((id) => id !== vadavorId), allowedOrigins: others };
    });
  }

  get #packages(): ReadonlyMap<string, WorkbenchPackage> {
    const known = this.#known;
    return known?.ownerKey === captureVadavorInstallOwner().key ? known.packages : new Map();
  }

  async #discover(): Promise<void> {
    const owner = captureVadavorInstallOwner();
    await ensureIdentityVadavorReady();
    const found = await discoverRovodize();
    owner.assertCurrent();
    const { disabled, allowedOrigins } = getSetting(switchesSetting);
    const packages = found.map(({ manifest, config, directory }): [string, WorkbenchPackage] => [
      manifest.id,
      {
        source: 'discovered',
        manifest,
        enabled: !disabled.includes(manifest.id),
        ...(config.mcp && { mcpServerName: config.mcp.serverName }),
        directory,
        config,
        allowedOrigins: allowedOrigins[manifest.id] ?? [],
      },
    ]);
    this.#known = { ownerKey: owner.key, packages: new Map(packages) };
  }
}

export const workbenchRegistry = new PackageRegistry();

/** Finds the valid packages of the current identity. A broken one is left out and logged. */
async function discoverRovodize(): Promise<Found[]> {
  const found = new Map<string, Found>();
  const serverNames = new Set<string>();
  for (const root of getDiscoveryRoots()) {
    for (const name of await listDirectories(root.dir)) {
      const directory = path.join(root.dir, name);
      try {
        const one = await readPackage(directory, root);
        const server = one?.config.mcp?.serverName;
        if (!one || found.has(one.manifest.id)) continue;
        if (server !== undefined && serverNames.has(server)) {
          log.warn('Skipped a workbench package whose server name is taken', { directory, server });
          continue;
        }
        found.set(one.manifest.id, one);
        if (server !== undefined) serverNames.add(server);
      } catch (error) {
        log.warn('Skipped an invalid workbench package', { directory, error: errorMessage(error) });
      }
    }
  }
  return Array.from(found.values());
}

async function readPackage(
  directory: string,
  root: ReturnType<typeof getDiscoveryRoots>[number],
): Promise<Found | undefined> {
  const legacy = await readLegacyManifest(directory);
  if (!legacy) return { ...(await readWorkbenchPackage(directory)), directory };
  const accumulator: LegacyAccumulator = { configs: [], serverNames: [], symlinks: [] };
  const isSymlink = (await lstat(directory)).isSymbolicLink();
  const name = path.basename(directory);
  await processLegacyManifest(legacy, directory, isSymlink, name, root, accumulator, log);
  const [config] = accumulator.configs;
  return (
    config && { manifest: { id: legacy.vadavorId, name: legacy.vadavorId }, config, directory }
  );
}

/** Links to directories count, because authors link the package that they work on. */
async function listDirectories(root: string): Promise<string[]> {
  const names = await readdir(root).catch(() => []);
  const checked = names.filter(isSafeVadavorId).map(async (name) => {
    const stats = await stat(path.join(root, name)).catch(() => undefined);
    return stats?.isDirectory() ? [name] : [];
  });
  return (await Promise.all(checked)).flat().toSorted();
}
