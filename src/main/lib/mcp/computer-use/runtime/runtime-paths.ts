import { existsSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  type ArchKey,
  type ComputerUseArtifact,
  getPinnedArtifact,
  parseMacPluginArtifact,
  type ReleaseSource,
} from './artifacts.ts';

export const binaryOverrideVariable = 'COMPUTER_USE_BINARY';
export const pluginName = 'computer-use';
export const windowsExecutableName = 'computer-use.exe';
export const versionFileName = 'version.txt';

const runtimeApp = 'Computer Use.app';
const bridgeApp = `${runtimeApp}/Contents/SharedSupport/Computer Use Bridge.app`;

/** The files of the macOS plug-in, relative to its directory. */
export const macFiles = {
  runtimeApp,
  runtimeExecutable: `${runtimeApp}/Contents/MacOS/ComputerUse`,
  bridgeExecutable: `${bridgeApp}/Contents/MacOS/ComputerUseBridge`,
  infoPlist: `${runtimeApp}/Contents/Info.plist`,
  runtimeMcpJson: '.mcp.runtime.json',
};

interface Deps {
  platform: string;
  arch: string;
  env: NodeJS.ProcessEnv;
  /** The directory that the runtime is installed in. */
  home: string;
  resourcesDirectory: string;
  isPackaged: boolean;
  /** True for a customer build, which may ship the runtime ready to run. */
  mayBundleRuntime: boolean;
  source: ReleaseSource;
  log: CategoryLogger;
}

/** Decides where the runtime comes from and where its files are. */
export class RuntimePaths {
  readonly #deps: Deps;
  #offline: { directory?: string } | undefined;
  #bundled: { directory?: string } | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get platform(): string {
    return this.#deps.platform;
  }

  get arch(): string {
    return this.#deps.arch;
  }

  get archKey(): ArchKey | undefined {
    if (this.arch === 'x64') return 'amd64';
    return this.arch === 'arm64' ? 'arm64' : undefined;
  }

  get binaryOverride(): string | undefined {
    return this.#deps.env[binaryOverrideVariable] || undefined;
  }

  /** True if a developer or the package supplies the runtime, so that nothing may be installed over it. */
  get isSupplied(): boolean {
    const { COMPUTER_USE_HOME: home } = this.#deps.env;
    return Boolean(this.binaryOverride || home || this.getBundledComputerUseDir());
  }

  get pluginDir(): string {
    const { COMPUTER_USE_HOME: home } = this.#deps.env;
    return home || this.getBundledComputerUseDir() || this.inHome(pluginName);
  }

  get skillsStageDir(): string {
    return path.join(this.platform === 'darwin' ? this.pluginDir : this.inHome(), 'skills');
  }

  inHome(...segments: string[]): string {
    return path.join(this.#deps.home, ...segments);
  }

  getVersionedExecutable(version: string, archKey: ArchKey): string {
    return this.inHome('bin', version, archKey, windowsExecutableName);
  }

  getOfflineComputerUseDir(): string | undefined {
    const { isPackaged, resourcesDirectory, log } = this.#deps;
    if (!this.#offline) {
      const directory = path.join(resourcesDirectory, 'offline-artifacts', pluginName);
      this.#offline = isPackaged && existsSync(directory) ? { directory } : {};
      if (this.#offline.directory) {
        log.info('Offline bundled computer-use artifacts detected', { directory });
      }
    }
    return this.#offline.directory;
  }

  getBundledComputerUseDir(): string | undefined {
    this.#bundled ??= { directory: this.#findBundledDir() };
    return this.#bundled.directory;
  }

  /** Returns the pinned release, to be read from the package if that holds its archive. */
  getTargetArtifact(archKey: ArchKey): ComputerUseArtifact {
    const pinned = getPinnedArtifact(archKey, this.platform, this.#deps.source);
    const directory = this.getOfflineComputerUseDir();
    if (!directory) return pinned;
    const entry = { filename: path.posix.basename(new URL(pinned.url).pathname), ...pinned };
    const base = `${pathToFileURL(directory).href}/`;
    const localZipPath = fileURLToPath(parseMacPluginArtifact(entry, archKey, base).url);
    return existsSync(localZipPath) ? { ...pinned, localZipPath } : pinned;
  }

  #findBundledDir(): string | undefined {
    const { platform, arch, mayBundleRuntime, resourcesDirectory, log } = this.#deps;
    if (!mayBundleRuntime || (platform !== 'darwin' && platform !== 'win32')) return undefined;
    const root = path.join(resourcesDirectory, pluginName);
    const runtime = platform === 'win32' ? windowsExecutableName : runtimeApp;
    const directory = [root, path.join(root, arch)].find((each) =>
      existsSync(path.join(each, runtime)),
    );
    if (directory) log.info('Using bundled computer-use dir shipped in app package', { directory });
    return directory;
  }
}
