import { chmodSync, existsSync, statSync } from 'node:fs';
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import path from 'node:path';
import { replaceDirectory } from '#main/lib/extensions/skills/skill-directories.ts';
import { unpackZip } from '#main/lib/system/unpack.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { mcpServerConfigSchema, type McpServerConfig } from '#shared/mcp/server-config.ts';
import type { ArchiveLoader } from './archives.ts';
import {
  type MacPlugin,
  readMacMcpServers,
  readMacPluginJson,
  writeMacRuntimeMcpJson,
} from './mac-plugin.ts';
import {
  binaryOverrideVariable,
  macFiles,
  pluginName,
  type RuntimePaths,
} from './runtime-paths.ts';
import { WindowsRuntime } from './windows-runtime.ts';

interface Deps {
  paths: RuntimePaths;
  archives: ArchiveLoader;
  mac: MacPlugin;
  log: CategoryLogger;
}

interface InstallOptions {
  scene?: string;
  /** Makes a new Windows runtime the current one at once. */
  promoteWindowsRuntime?: boolean;
  /** Installs the pinned version even if it is there. */
  force?: boolean;
}

interface UpdateResult {
  updated: boolean;
  version: string;
  previousVersion?: string;
}

const unpackLimits = { maxEntries: 20_000, maxBytes: 2 * 1024 ** 3 };

/** Keeps the pinned runtime installed, and says how to start it. */
export class ComputerUseRuntime {
  readonly #deps: Deps;
  readonly #windows: WindowsRuntime;
  readonly #installs = new SingleFlight<'install', UpdateResult>();
  readonly #promotions = new SingleFlight<'promote', boolean>();
  #hasCheckedMode = false;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#windows = new WindowsRuntime(deps);
  }

  isPresent(): boolean {
    return existsSync(this.#chooseBinary());
  }

  /** Returns whether the runtime is installed, or this build knows a release of it that can be verified. */
  isOffered(): boolean {
    const { paths } = this.#deps;
    if (this.isPresent()) return true;
    try {
      return paths.archKey !== undefined && paths.getTargetArtifact(paths.archKey) !== undefined;
    } catch {
      return false;
    }
  }

  async getLocalComputerUseVersion(): Promise<string | undefined> {
    if (!this.#isMac) return this.#windows.getVersion();
    return readMacPluginJson(this.#deps.paths.pluginDir).catch(() => undefined);
  }

  /** Returns the executable. Throws if it is not installed. */
  resolveComputerUseBinary(): string {
    const binary = this.#chooseBinary();
    if (!existsSync(binary)) {
      throw new Error(
        `Computer Use binary not found at: ${binary}. Run ensureComputerUseBinary() first to trigger Jupa ` +
          `download, or set ${binaryOverrideVariable} to point at a locally built binary or COMPUTER_USE_HOME ` +
          `to point at a local ${pluginName} plugin directory.`,
      );
    }
    if (this.#isMac && !this.#hasCheckedMode) this.#makeExecutable(binary);
    return binary;
  }

  /** Returns the command that starts the runtime's MCP server. */
  async getServerConfig(): Promise<McpServerConfig> {
    const { paths } = this.#deps;
    const command = this.resolveComputerUseBinary();
    if (!this.#isMac || paths.binaryOverride) return { command };
    const [server] = Object.values(await readMacMcpServers(paths.pluginDir));
    return mcpServerConfigSchema.parse(server);
  }

  /** Makes the runtime ready to start. If an update fails, the installed version goes on serving. */
  async ensureComputerUseBinary(): Promise<string> {
    const { paths, log } = this.#deps;
    if (!paths.isSupplied) {
      const options = { scene: 'computer_use_install', promoteWindowsRuntime: true };
      await this.installOrUpdateComputerUseBinary(options).catch((error: unknown) => {
        if (!this.isPresent()) throw error;
        log.warn('Failed to update the computer-use runtime', { error: errorMessage(error) });
      });
      if (this.#isMac) await this.#repairSignature();
    }
    return this.resolveComputerUseBinary();
  }

  prefetchComputerUseBinary(): Promise<UpdateResult> {
    const options = { scene: 'computer_use_prefetch', promoteWindowsRuntime: true };
    return this.checkAndUpdateComputerUseBinary(options);
  }

  async checkAndUpdateComputerUseBinary(options: InstallOptions = {}): Promise<UpdateResult> {
    const { paths, log } = this.#deps;
    if (!this.#isMac && paths.platform !== 'win32') return { updated: false, version: '' };
    if (!paths.isSupplied) return this.installOrUpdateComputerUseBinary(options);
    log.info('computer-use override or bundled dir detected, skipping background update');
    return { updated: false, version: (await this.getLocalComputerUseVersion()) ?? 'env-override' };
  }

  /** Installs the pinned version unless it is there. A call during an install joins it. */
  async installOrUpdateComputerUseBinary(options: InstallOptions = {}): Promise<UpdateResult> {
    const result = await this.#installs.run('install', () => this.#install(options));
    if (options.promoteWindowsRuntime) {
      await this.#promotions.run('promote', () => this.#windows.promotePendingWindowsRuntime());
    }
    return result;
  }

  async #install(options: InstallOptions): Promise<UpdateResult> {
    const { paths, archives } = this.#deps;
    const { archKey } = paths;
    if (!archKey) throw new Error(`There is no computer-use runtime for ${paths.arch}`);
    const artifact = paths.getTargetArtifact(archKey);
    const { version } = artifact;
    const previousVersion = this.isPresent() ? await this.getLocalComputerUseVersion() : undefined;
    const isThere = [previousVersion, this.#windows.getPendingVersion()].includes(version);
    if (isThere && !options.force) return { updated: false, version };
    const { scene = 'computer_use_background_update' } = options;
    const zip = await archives.loadVerified(artifact, { scene, resource: pluginName, version });
    await this.#withUnpacked(zip, async (unpacked) => {
      if (this.#isMac) return this.#placeMacPlugin(unpacked);
      const skills = path.join(unpacked, 'skills');
      if (existsSync(skills)) await replaceDirectory(skills, paths.skillsStageDir);
      return this.#windows.stage(zip, version, archKey);
    });
    return { updated: true, version, ...(previousVersion && { previousVersion }) };
  }

  async #withUnpacked(zip: Buffer, use: (directory: string) => Promise<void>): Promise<void> {
    const { paths } = this.#deps;
    await mkdir(paths.inHome(), { recursive: true });
    const directory = await mkdtemp(paths.inHome('.unpack-'));
    try {
      await unpackZip(zip, directory, unpackLimits);
      await use(directory);
    } finally {
      await rm(directory, { recursive: true, force: true });
    }
  }

  async #placeMacPlugin(unpacked: string): Promise<void> {
    const { paths, mac } = this.#deps;
    // A malformed plug-in must not replace one that works.
    await Promise.all([readMacPluginJson(unpacked), readMacMcpServers(unpacked)]);
    await mac.chmodMacPluginExecutables(unpacked);
    await replaceDirectory(unpacked, paths.pluginDir);
    await writeMacRuntimeMcpJson(paths.pluginDir);
  }

  #repairSignature(): Promise<void> {
    const { paths, mac } = this.#deps;
    const isUnofficiallySigned = () => mac.isMacPluginUnofficiallySigned(paths.pluginDir);
    const reinstall = async (): Promise<void> => {
      await this.installOrUpdateComputerUseBinary({ scene: 'computer_use_repair', force: true });
      // The grants are tied to the old signature and would silently fail for the new one.
      await mac.resetMacRuntimePrivacyGrants(path.join(paths.pluginDir, macFiles.infoPlist));
    };
    const steps = { needsRepair: isUnofficiallySigned, reinstall, isUnofficiallySigned };
    return mac.repairPatchedMacPlugin(steps);
  }

  #chooseBinary(): string {
    const { paths } = this.#deps;
    if (paths.binaryOverride) return paths.binaryOverride;
    if (this.#isMac) return path.join(paths.pluginDir, macFiles.runtimeExecutable);
    return this.#windows.getComputerUseWindowsBinaryPath();
  }

  #makeExecutable(binary: string): void {
    const { log } = this.#deps;
    try {
      if ((statSync(binary).mode & 0o001) === 0) {
        chmodSync(binary, 0o755);
        log.info('Fixed executable bit on computer-use binary');
      }
      this.#hasCheckedMode = true;
    } catch (error) {
      log.warn('Failed to chmod computer-use binary', { error: errorMessage(error) });
    }
  }

  get #isMac(): boolean {
    return this.#deps.paths.platform === 'darwin';
  }
}
