import { accessSync, constants, existsSync, readdirSync, statSync } from 'node:fs';
import path from 'node:path';
import { getInstallRootDir, type Installation } from '#main/lib/config/install-layout.ts';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  DISTRIBUTION_CHANNEL,
  resolveDistributionChannelConfig,
} from '#shared/profile/distribution-channel.ts';
import type {
  InstallInfo,
  UpdatePolicyState,
  UpdateStrategy,
} from '#shared/updates/update-state.ts';
import {
  type InstallType,
  readInstallInfoFromRegistryRoot,
  readInstallTypeFromMarker,
  resolveWindowsInstallType,
} from './install-type.ts';
import { readUpdaterCfg } from './updater-cfg.ts';

export interface InstallationDeps {
  installation: Installation;
  environment: NodeJS.ProcessEnv;
  runProgram: RunProgram;
  /** Returns the user-data directory. */
  getAppDataPath: () => string;
  /** Returns the version of the application, and the one that the update system assigned to it. */
  getApplicationVersion: () => string;
  getReleaseVersion: () => string;
  /** Returns false if the build, the profile or the user has switched automatic updates off. */
  isAutoUpdateEnabled: () => boolean;
  /** Writes to the log that also survives a failed start. */
  appendDiagnostic: (event: string, details?: object) => void;
  log: CategoryLogger;
}

interface DistributionChannels {
  /** The channel that the installed build was made for. */
  build: string;
  /** The channel that counts: a download from the website belongs to the installer's channel. */
  effective: string;
  cfgUnavailable: boolean;
}

const websiteChannel = 'website';
const updaterFile = (platform: string) => (platform === 'win32' ? 'Updater.exe' : 'updater');
const excludedPrograms = /^(?:launcher|updater|uninstall.*|unins\d+|elevate|.*-?elevator)\.exe$/i;

/** Knows how and where this copy is installed, and how it may be updated. */
export class InstallationInfo {
  readonly #deps: InstallationDeps;
  #installType: Promise<InstallType> | undefined;
  #channels: DistributionChannels | undefined;

  constructor(deps: InstallationDeps) {
    this.#deps = deps;
  }

  get installRoot(): string {
    return getInstallRootDir(this.#deps.installation);
  }

  /** Returns "user" or "system", or another text if that cannot be told. */
  getInstallType(): Promise<InstallType> {
    this.#installType ??= this.#findInstallType();
    return this.#installType;
  }

  async computeInstallInfo(): Promise<InstallInfo> {
    const { installation, getAppDataPath, getApplicationVersion, log, appendDiagnostic } =
      this.#deps;
    appendDiagnostic('installInfo.get.start');
    const pathErrors: NonNullable<InstallInfo['pathErrors']> = {};
    const read = (name: keyof typeof pathErrors, getValue: () => string | null | undefined) => {
      try {
        return getValue() || null;
      } catch (error) {
        pathErrors[name] = errorMessage(error);
        return null;
      }
    };
    const installPath = read('installPath', () => installation.executable);
    const appDataPath = read('appDataPath', getAppDataPath);
    const installerKind = read('installerKind', () =>
      installation.platform === 'win32' && installPath
        ? readUpdaterCfg(this.installRoot)?.installerKind
        : null,
    );
    if (pathErrors.installerKind !== undefined) {
      const error = pathErrors.installerKind;
      log.warn('[InstallInfo] Failed to read installer metadata', { error });
    }
    const failures = Object.keys(pathErrors).length > 0 ? { pathErrors } : {};
    const info: InstallInfo = {
      installType: await this.getInstallType(),
      installerKind,
      installPath,
      appDataPath,
      platform: installation.platform,
      version: getApplicationVersion(),
      isPackaged: installation.isPackaged,
      ...failures,
    };
    log.info(`[InstallInfo] ${JSON.stringify(info, null, 2)}`);
    appendDiagnostic('installInfo.get.complete', {
      installType: info.installType,
      installerKind,
      hasInstallPath: installPath !== null,
      appDataPath,
      ...failures,
    });
    return info;
  }

  /** Returns whether updates can be installed without asking for an administrator. */
  async canSilentUpdate(): Promise<boolean> {
    if (!this.#deps.installation.isPackaged || this.#isStoreManaged()) return false;
    const type = await this.getInstallType();
    // Copies that no installer has placed are of no known type.
    return type === 'user' || (type !== 'system' && canWrite(this.installRoot));
  }

  async getUpdateStrategy(): Promise<UpdateStrategy> {
    const canSilentUpdate = await this.canSilentUpdate();
    return {
      canSilentUpdate,
      installType: await this.getInstallType(),
      recommendation: canSilentUpdate
        ? '可以使用静默自动更新，提供最佳用户体验'
        : '需要用户手动确认更新，建议迁移到 User 级别安装',
      updateFlow: canSilentUpdate
        ? 'download -> install -> restart (自动)'
        : 'download -> notify user -> user confirms -> install -> restart',
    };
  }

  async getUpdatePolicyState(): Promise<UpdatePolicyState> {
    return {
      currentVersion: this.#deps.getReleaseVersion(),
      installInfo: await this.computeInstallInfo(),
      updateStrategy: await this.getUpdateStrategy(),
      autoUpdateEnabled: this.#deps.isAutoUpdateEnabled(),
      distributionChannel: this.readDistributionChannels().effective,
      storeManaged: this.#isStoreManaged(),
    };
  }

  readDistributionChannels(): DistributionChannels {
    if (this.#channels) return this.#channels;
    const isWindows = this.#deps.installation.platform === 'win32';
    const cfg = isWindows ? readUpdaterCfg(this.installRoot) : undefined;
    if (!cfg) {
      return {
        build: DISTRIBUTION_CHANNEL,
        effective: DISTRIBUTION_CHANNEL,
        cfgUnavailable: isWindows,
      };
    }
    const normalize = (channel: string) =>
      resolveDistributionChannelConfig(channel).distributionChannel;
    const build = cfg.buildChannel ? normalize(cfg.buildChannel) : DISTRIBUTION_CHANNEL;
    const effective =
      build === websiteChannel ? normalize(cfg.installerChannel ?? websiteChannel) : build;
    this.#channels = { build, effective, cfgUnavailable: false };
    return this.#channels;
  }

  /** Returns the updater's program, or null if this copy has none. */
  resolveHelperBinaryPath(): string | null {
    const { isPackaged, platform, executable, appPath } = this.#deps.installation;
    const name = updaterFile(platform);
    const development = [path.join(appPath, 'resources', 'updater', name)];
    if (platform === 'darwin') {
      development.push(path.resolve('build/updater/release', name));
      development.push(path.resolve('build/updater/debug', name));
    }
    const packaged = [path.join(path.dirname(executable), name)];
    if (platform === 'win32') packaged.push(path.join(this.installRoot, name));
    return (isPackaged ? packaged : development).find((file) => existsSync(file)) ?? null;
  }

  /** Returns the program to start in the directory of another version, or null if there is none. */
  findMainExecutableInVersionDir(versionDir: string): string | null {
    const own = path.join(versionDir, path.basename(this.#deps.installation.executable));
    if (isFile(own)) return own;
    try {
      const name = readdirSync(versionDir, { withFileTypes: true }).find(
        (entry) =>
          entry.isFile() && /\.exe$/i.test(entry.name) && !excludedPrograms.test(entry.name),
      )?.name;
      return name === undefined ? null : path.join(versionDir, name);
    } catch {
      return null;
    }
  }

  async #findInstallType(): Promise<InstallType> {
    const { installation, runProgram, log } = this.#deps;
    const { installRoot: currentInstallDir } = this;
    if (installation.platform !== 'win32') return canWrite(currentInstallDir) ? 'user' : 'system';
    const markerType = await readInstallTypeFromMarker(currentInstallDir, log);
    // The marker wins, and each registry query starts a program.
    const [hkcu, hklm] = markerType
      ? [null, null]
      : await Promise.all([
          readInstallInfoFromRegistryRoot('HKEY_CURRENT_USER', runProgram),
          readInstallInfoFromRegistryRoot('HKEY_LOCAL_MACHINE', runProgram),
        ]);
    const pathHint = this.#guessFromPath(currentInstallDir);
    return resolveWindowsInstallType({ markerType, hkcu, hklm, currentInstallDir, pathHint });
  }

  #guessFromPath(directory: string): InstallType {
    const {
      LOCALAPPDATA,
      ProgramFiles,
      ['ProgramFiles(x86)']: ProgramFiles32,
    } = this.#deps.environment;
    const isBelow = (parent: string | undefined) =>
      Boolean(parent) && directory.toLowerCase().startsWith(`${parent?.toLowerCase()}\\`);
    if (isBelow(LOCALAPPDATA)) return 'user';
    return isBelow(ProgramFiles) || isBelow(ProgramFiles32) ? 'system' : 'unknown';
  }

  #isStoreManaged(): boolean {
    const { isPackaged, platform, executable } = this.#deps.installation;
    if (!isPackaged) return false;
    if (platform === 'win32') return /[\\/]WindowsApps[\\/]/i.test(executable);
    if (platform !== 'darwin') return platform === 'openharmony';
    // The store adds its receipt to each copy that it installs.
    return existsSync(path.join(path.dirname(executable), '..', '_MASReceipt', 'receipt'));
  }
}

/** Returns the policy that applies when the real one cannot be read: no updates. */
export function createFallbackPolicyState(cause: unknown): UpdatePolicyState {
  const error = errorMessage(cause);
  return {
    currentVersion: 'unknown',
    installInfo: {
      installType: 'unknown',
      installPath: null,
      appDataPath: null,
      platform: process.platform,
      version: 'unknown',
      isPackaged: false,
      error,
    },
    updateStrategy: {
      canSilentUpdate: false,
      installType: 'unknown',
      recommendation: 'Update policy is unavailable',
      updateFlow: 'disabled',
      error,
    },
    autoUpdateEnabled: false,
    distributionChannel: 'unknown',
    storeManaged: false,
  };
}

/** Returns the policy in the short form for diagnostic logs. */
export function getPolicyDiagnostic(policy: UpdatePolicyState) {
  const { currentVersion, installInfo, distributionChannel, autoUpdateEnabled, storeManaged } =
    policy;
  const { installType, appDataPath } = installInfo;
  return {
    currentVersion,
    installType,
    ...(appDataPath !== null && { appDataPath }),
    distributionChannel,
    autoUpdateEnabled,
    storeManaged,
  };
}

function isFile(file: string): boolean {
  return statSync(file, { throwIfNoEntry: false })?.isFile() ?? false;
}

function canWrite(directory: string): boolean {
  try {
    accessSync(directory, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}
