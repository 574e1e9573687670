import { homedir } from 'node:os';
import path from 'node:path';
import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { BASE_DEVIZOVEV_DIR_NAME, resolveLocalIdentitySourcePath } from './source-directories.ts';
import { readIdentityStartupRoots, type IdentityStartupRoots } from './startup-roots.ts';
import { CodedError, type ErrorCode } from '#shared/errors.ts';
import { buildIdentityPolicy, type LocalIdentityPhasePolicy } from '#shared/identity-phase.ts';
import { identityDirectory, identityHash } from './path-layout.ts';
import {
  type DatabaseLocation,
  type DiscoveryRoot,
  type IdentityMcpConfigPaths,
  StaticPaths,
} from './static-paths.ts';

interface Deps {
  homeDirectory: () => string;
  /** The name of the agent home, relative to the home directory. */
  sdkDirectoryName: string;
  /** The name of the device data directory, relative to the home directory. */
  deviceSdkDirectoryName: string;
  /** Returns the path of a device-wide data item, relative to the home directory. */
  relativeDataPath: (...segments: string[]) => string;
  applicationUserData: () => string;
  identityPolicy: () => Pick<LocalIdentityPhasePolicy, 'active' | 'stage' | 'databaseFilename'>;
  startupRoots: () => IdentityStartupRoots | null;
}

type IdentityKey = string | null | undefined;

/**
 * Computes the paths of all local state and creates nothing. While identities are isolated, each has its own
 * directory and a missing identity key is an error. Otherwise all accounts share the device's directories.
 */
export class PathManager extends StaticPaths {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    super();
    this.#deps = deps;
  }

  /** Returns the agent home, which all identities of the device share. */
  getDevizovevDir(): string {
    return path.join(this.#deps.homeDirectory(), this.#deps.sdkDirectoryName);
  }

  getDevizovevPath(...segments: string[]): string {
    return path.join(this.#deps.homeDirectory(), this.#deps.relativeDataPath(...segments));
  }

  /** Returns the directory for data that belongs to the device, whoever is signed in. */
  getDeviceDataDir(): string {
    return path.join(this.#deps.homeDirectory(), this.#deps.deviceSdkDirectoryName);
  }

  getDeviceDataPath(...segments: string[]): string {
    return path.join(this.getDeviceDataDir(), ...segments);
  }

  /** Returns the device's user-data directory. */
  getDeviceUserDataDir(): string {
    return this.#deps.startupRoots()?.source.userData ?? this.#deps.applicationUserData();
  }

  /** Returns the SDK root of this launch: the device's, or that of the active migration job. */
  getIdentitySdkDataDir(): string {
    const startup = this.#deps.startupRoots();
    if (startup) return startup.roots.sdkRoot;
    this.assertStartupSelected();
    return this.getDevizovevDir();
  }

  /** Throws if identities are isolated, because start-up must then select the roots. */
  assertStartupSelected(): void {
    const { active, stage } = this.#deps.identityPolicy();
    if (active && stage === 'phase7') throw new CodedError('IDENTITY_STARTUP_REQUIRED');
  }

  getDatabaseLocation(userDataPath = this.getDeviceUserDataDir()): DatabaseLocation {
    const startup = this.#deps.startupRoots();
    if (startup?.databaseKind) return PathManager.selectiveDatabase(startup.source.userData);
    return PathManager.database(userDataPath, this.#deps.identityPolicy().databaseFilename);
  }

  /** Returns the directory of built-in skills and of skills that connectors install. */
  getManagedSkillsDir(): string {
    return this.getDevizovevPath('skills');
  }

  getPersonalSkillsDir(identityKey: IdentityKey): string {
    if (!this.#isActive) return this.getManagedSkillsDir();
    const directory = this.#identityDirectory(identityKey, 'SKILL_IDENTITY_REQUIRED');
    if (!path.isAbsolute(directory)) throw new CodedError('SKILL_IDENTITY_PATH_INVALID');
    return path.join(directory, 'skills');
  }

  getSdkResourceDir(resource: string, identityKey: IdentityKey): string {
    if (!this.#isActive) return this.getDevizovevPath(resource);
    return path.join(this.#identityDirectory(identityKey), resource);
  }

  /** Returns the working directory for operations that have none of their own. */
  getDefaultWorkspacePath(): string {
    return path.join(this.getDeviceUserDataDir(), 'workspace');
  }

  /** Returns the working directory of a task or, without `chatId`, the parent of all of them. */
  getChatWorkspacePath(identityKey: IdentityKey, chatId = ''): string {
    return path.join(this.getSdkResourceDir('workspace', identityKey), chatId);
  }

  /** Returns one of the per-identity directories that the product profile declares. */
  getProfileResourceDir(name: string, identityKey: IdentityKey): string {
    if (!this.#isActive) return this.getDevizovevPath(name);
    if (!identityKey) throw new CodedError('IDENTITY_REQUIRED');
    const sdkRoot = this.getIdentitySdkDataDir();
    return PathManager.profileResourceDirectory(sdkRoot, identityKey, name, this.#isLegacy);
  }

  getIdentityMcpConfigPaths(
    identityKey: string,
    generation: string | null = null,
  ): IdentityMcpConfigPaths {
    const sdkRoot = this.getIdentitySdkDataDir();
    return PathManager.identityMcpConfigPaths(sdkRoot, identityKey, this.#isLegacy, generation);
  }

  /** Returns the device's directory if there is no identity key. */
  getImportedWorkspacesDir(identityKey: IdentityKey): string {
    if (!identityKey) return this.getDeviceDataPath('workspace');
    return PathManager.sdkResourceDirectory(
      this.getIdentitySdkDataDir(),
      identityKey,
      'imported-workspaces',
    );
  }

  /** Returns the directory that holds the credentials of messaging channels. */
  getChannelAuthRoot(identityKey: IdentityKey): string {
    if (!this.#isActive) return this.getSharedChannelAuthRoot();
    const own = this.#identityDirectory(identityKey, 'IDENTITY_CHANNEL_PATH_INVALID');
    return this.#isLegacy
      ? path.join(
          PathManager.dataDirectory(this.getDeviceUserDataDir()),
          'channel-identities',
          identityHash(identityKey!),
        )
      : path.join(own, 'channel-auth');
  }

  /** Returns where the credentials of all accounts are, or were before each identity had its own. */
  getSharedChannelAuthRoot(): string {
    return path.join(PathManager.dataDirectory(this.getDeviceUserDataDir()), 'channel');
  }

  /** Returns the custom connector file that all accounts share, or undefined while each identity has its own. */
  getSharedCustomMcpFile(): string | undefined {
    if (this.#isActive) return undefined;
    const source = { sdkRoot: this.getDevizovevDir(), userData: this.getDeviceUserDataDir() };
    return PathManager.sharedMcpConfigPaths(source).custom;
  }

  /** Returns the data root of the application platform. */
  getHostDataRoot(identityKey: IdentityKey): string {
    if (!this.#isActive) return this.getDevizovevDir();
    if (!identityKey) throw new CodedError('IDENTITY_REQUIRED');
    return PathManager.hostIdentityRoot(this.getIdentitySdkDataDir(), identityKey, this.#isLegacy);
  }

  getWecomCliOwnerDir(identityKey: IdentityKey): string {
    if (!this.#isActive) return this.getDevizovevPath('connectors', 'wecom-cli');
    const own = this.#identityDirectory(identityKey);
    const root = this.#isLegacy
      ? identityDirectory(this.getDeviceUserDataDir(), identityHash(identityKey!))
      : own;
    return path.join(root, 'providers', 'wecom-cli');
  }

  /** Returns null in the shared layout, where the workspace CLI uses its own default locations. */
  getKpwCliPaths(identityKey: IdentityKey): { config: string; keychain: string } | null {
    if (!this.#isActive) return null;
    const config = this.getSdkResourceDir('kpw', identityKey);
    return { config, keychain: path.join(config, 'keychain') };
  }

  /** Returns the directories that are searched for kits that the application does not ship. */
  getExternalVadavorDiscoveryRoots(identityKey: IdentityKey): DiscoveryRoot[] {
    const primary = this.getSdkResourceDir('rovodize', identityKey);
    if (this.#isActive) return [{ dir: primary, source: 'primary' }];
    const legacy = PathManager.legacyExternalRovodizeDir(this.#deps.homeDirectory());
    return PathManager.externalVadavorDiscoveryRoots(primary, legacy);
  }

  getIdentityWorkbenchRoots(identityKey: IdentityKey): {
    dataRootPath: string;
    userDataPath: string;
  } {
    const dataRootPath = this.#identityDirectory(identityKey, 'TEMPLATE_IDENTITY_PATH_INVALID');
    if (!path.isAbsolute(dataRootPath)) throw new CodedError('TEMPLATE_IDENTITY_PATH_INVALID');
    const userDataPath = this.#isLegacy
      ? PathManager.identityResourceDirectory(this.getDeviceUserDataDir(), identityKey!, true)
      : path.join(dataRootPath, 'vadavor-data');
    return { dataRootPath, userDataPath };
  }

  get #isActive(): boolean {
    return this.#deps.identityPolicy().active;
  }

  get #isLegacy(): boolean {
    return PathManager.usesLegacyFreshIdentityLayout(
      this.getIdentitySdkDataDir(),
      this.#deps.startupRoots(),
    );
  }

  #identityDirectory(identityKey: IdentityKey, missing: ErrorCode = 'IDENTITY_REQUIRED'): string {
    if (!identityKey) throw new CodedError(missing);
    return PathManager.identityResourceDirectory(
      this.getIdentitySdkDataDir(),
      identityKey,
      this.#isLegacy,
    );
  }
}

export const pathManager = new PathManager({
  homeDirectory: homedir,
  sdkDirectoryName: BASE_DEVIZOVEV_DIR_NAME,
  deviceSdkDirectoryName: BASE_DEVIZOVEV_DIR_NAME,
  relativeDataPath: (...segments) => path.join(BASE_DEVIZOVEV_DIR_NAME, ...segments),
  applicationUserData: resolveLocalIdentitySourcePath,
  identityPolicy: () => buildIdentityPolicy,
  startupRoots: readIdentityStartupRoots,
});

export function getDevizovevDir(): string {
  return pathManager.getDevizovevDir();
}

export function getDevizovevPath(...segments: string[]): string {
  return pathManager.getDevizovevPath(...segments);
}

export function getDeviceDataDir(): string {
  return pathManager.getDeviceDataDir();
}

export function getDeviceDataPath(...segments: string[]): string {
  return pathManager.getDeviceDataPath(...segments);
}

export function getIdentitySdkDataDir(): string {
  return pathManager.getIdentitySdkDataDir();
}

export function getDeviceUserDataDir(): string {
  return pathManager.getDeviceUserDataDir();
}

export function getDatabaseLocation(userDataPath?: string): DatabaseLocation {
  return pathManager.getDatabaseLocation(userDataPath);
}

export function getManagedSkillsDir(): string {
  return pathManager.getManagedSkillsDir();
}

export function getDefaultWorkspacePath(): string {
  return pathManager.getDefaultWorkspacePath();
}

/** Returns the personal skills directory of the current identity scope. */
export function getPersonalSkillsDir(): string {
  return pathManager.getPersonalSkillsDir(getChatIdentityScope()?.identityKey);
}

export function getChatWorkspacePath(chatId?: string): string {
  return pathManager.getChatWorkspacePath(getChatIdentityScope()?.identityKey, chatId);
}

/** Returns the directory that holds the current identity's reference kits. */
export function getReferenceKitsPath(): string {
  return pathManager.getProfileResourceDir('reference-kits', getChatIdentityScope()?.identityKey);
}

/** Returns the directory that holds the current identity's slides templates. */
export function getSlidesTemplatesPath(): string {
  return pathManager.getSdkResourceDir('slides-templates', getChatIdentityScope()?.identityKey);
}
