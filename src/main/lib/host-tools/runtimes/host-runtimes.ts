import { homedir } from 'node:os';
import path from 'node:path';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { OFFICIAL_HOST_RUNTIME_RELEASES } from '#shared/profile/manifest/host-runtime-releases.ts';
import { hostRuntimeReleasesSchema } from '#shared/profile/static-records.ts';
import { type DownloadManager, downloadManager } from './downloads/download-manager.ts';
import type { RuntimeKind, RuntimeRelease } from './installation.ts';
import { getLegacyRuntimeSdkRoot } from './legacy-runtime.ts';
import { HostRuntimePreparationService, type HostRuntimeStatus } from './preparation-service.ts';
import { MacHostRuntimeProvider, WindowsHostRuntimeProvider } from './providers.ts';
import { prepareManagedPythonCommands } from './python-commands.ts';

type Releases = Record<RuntimeKind, RuntimeRelease>;

interface Deps {
  platform: NodeJS.Platform;
  arch: string;
  home: string;
  getBinRoot: () => string;
  getLegacyRoot: () => string | undefined;
  getReleases: () => Releases & { darwin?: Partial<Record<string, Releases>> };
  downloads: Pick<DownloadManager, 'download'>;
  log: CategoryLogger;
}

/** Supplies Python and Node.js for the agent's commands on macOS and Windows. */
export class HostRuntimes {
  readonly #deps: Deps;
  #cached: { key: string; service: HostRuntimePreparationService } | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getHostRuntimePreparationStatus(): HostRuntimeStatus {
    return this.#isSupported
      ? this.#getService().getStatus()
      : { phase: 'unsupported', canRetry: false };
  }

  getPreparedHostRuntimePaths(): string[] {
    return this.#isSupported ? this.#getService().getPathEntries() : [];
  }

  async prepareHostRuntimes(pathValue: string): Promise<string[]> {
    if (!this.#isSupported) return [];
    return this.#getService()
      .prepare(pathValue)
      .finally(() => this.ensurePreparedHostRuntimeCommandAliases());
  }

  /** Returns the directory of the managed Python on Windows x64, if commands use it. */
  findManagedPythonDirectory(entries = this.getPreparedHostRuntimePaths()): string | undefined {
    const { platform, arch, getBinRoot } = this.#deps;
    if (platform !== 'win32' || arch !== 'x64') return undefined;
    const directory = path.resolve(getBinRoot(), 'python');
    return entries.some((entry) => path.resolve(entry).toLowerCase() === directory.toLowerCase())
      ? directory
      : undefined;
  }

  async ensurePreparedHostRuntimeCommandAliases(): Promise<void> {
    try {
      const directory = this.findManagedPythonDirectory();
      if (directory) await prepareManagedPythonCommands(directory);
    } catch (error) {
      this.#deps.log.warn('托管 Python 和 pip 命令入口准备失败', { error });
    }
  }

  get #isSupported(): boolean {
    return this.#deps.platform === 'darwin' || this.#deps.platform === 'win32';
  }

  #getService(): HostRuntimePreparationService {
    const { platform, arch, home, downloads, log } = this.#deps;
    const isMac = platform === 'darwin';
    const all = this.#deps.getReleases();
    const releases = isMac ? all.darwin?.[arch] : all;
    if (!releases) throw new Error('缺少当前平台的宿主运行时资源');
    const binRoot = this.#deps.getBinRoot();
    const legacyRoot = this.#deps.getLegacyRoot();
    const legacyBinRoot = legacyRoot && path.join(legacyRoot, 'bin');
    const key = JSON.stringify([binRoot, releases, legacyBinRoot]);
    if (this.#cached?.key === key) return this.#cached.service;
    const Provider = isMac ? MacHostRuntimeProvider : WindowsHostRuntimeProvider;
    const service = new HostRuntimePreparationService({
      binRoot,
      releases,
      provider: new Provider({ binRoot, home, legacyBinRoot, downloads, log }),
      pathEntries: (kind, executable) => {
        const directory = path.dirname(executable);
        return isMac || kind === 'node'
          ? [directory]
          : [directory, path.join(directory, 'Scripts')];
      },
      log,
    });
    this.#cached = { key, service };
    return service;
  }
}

let hostRuntimes: HostRuntimes | undefined;

export function getHostRuntimes(): HostRuntimes {
  hostRuntimes ??= new HostRuntimes({
    platform: process.platform,
    arch: process.arch,
    home: homedir(),
    getBinRoot: () => getDevizovevPath('bin'),
    getLegacyRoot: getLegacyRuntimeSdkRoot,
    getReleases: () => {
      const pinned = AppProfile.hostRuntimeReleases;
      return pinned ? hostRuntimeReleasesSchema.parse(pinned) : OFFICIAL_HOST_RUNTIME_RELEASES;
    },
    downloads: downloadManager,
    log: createCategoryLogger('HostRuntime'),
  });
  return hostRuntimes;
}
