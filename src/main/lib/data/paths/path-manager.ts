import { homedir } from 'node:os';
import path from 'node:path';
import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { BASE_DEVIZOVEV_DIR_NAME, resolveLocalIdentitySourcePath } from './source-directories.ts';
import { readIdentityStartupRoots, type IdentityStartupRoots } from './startup-roots.ts';
import { CodedError, type ErrorCode } from '#shared/errors.ts';
import { buildIdentityPolicy, type LocalIdentityPhasePolicy } from '#shared/identity-phase.ts';
import {
  database,
  dataDirectory,
  selectiveDatabase,
  type DatabaseLocation,
} from './data-locations.ts';
import {
  externalVadavorDiscoveryRoots,
  hostIdentityRoot,
  identityMcpConfigPaths,
  legacyExternalRovodizeDir,
  profileResourceDirectory,
  sdkResourceDirectory,
  type DiscoveryRoot,
  type IdentityMcpConfigPaths,
} from './identity-resources.ts';
import { identityHash, identityResourceDirectory, usesLegacySdkLayout } from './path-layout.ts';

interface PathManagerOptions {
  homeDirectory: () => string;
  applicationUserData: () => string;
  identityPolicy: Pick<LocalIdentityPhasePolicy, 'active' | 'databaseFilename'>;
  startupRoots: () => IdentityStartupRoots | null;
}

type IdentityKey = string | null | undefined;

/**
 * Names every directory of the local state; creates none. Where identities have their own data, each
 * identity's lies in a directory of its own, and asking without an identity is an error; otherwise the
 * device has one set for all.
 */
export class PathManager {
  readonly #options: PathManagerOptions;

  constructor(options: PathManagerOptions) {
    this.#options = options;
  }

  /** The agent's home, shared by all identities of the device. */
  getDevizovevDir(): string {
    return path.join(this.#options.homeDirectory(), BASE_DEVIZOVEV_DIR_NAME);
  }

  getDevizovevPath(...segments: string[]): string {
    return path.join(this.getDevizovevDir(), ...segments);
  }

  /** For what belongs to the device, whoever is signed in. Today that is the agent's home as well. */
  getDeviceDataDir(): string {
    return this.getDevizovevDir();
  }

  getDeviceDataPath(...segments: string[]): string {
    return path.join(this.getDeviceDataDir(), ...segments);
  }

  /** The application's own data on this device. */
  getDeviceUserDataDir(): string {
    return this.#options.startupRoots()?.source.userData ?? this.#options.applicationUserData();
  }

  /** The agent data of this launch: the device's, or that of the active migration job. */
  getIdentitySdkDataDir(): string {
    const startup = this.#options.startupRoots();
    if (startup) return startup.roots.sdkRoot;
    if (this.#isActive) throw new CodedError('IDENTITY_STARTUP_REQUIRED');
    return this.getDevizovevDir();
  }

  getDatabaseLocation(userDataPath = this.getDeviceUserDataDir()): DatabaseLocation {
    const startup = this.#options.startupRoots();
    if (startup?.databaseKind) return selectiveDatabase(startup.source.userData);
    return database(userDataPath, this.#options.identityPolicy.databaseFilename);
  }

  /** Built-in skills and those that connectors install. */
  getManagedSkillsDir(): string {
    return this.getDevizovevPath('skills');
  }

  getPersonalSkillsDir(identityKey: IdentityKey): string {
    if (!this.#isActive) return this.getManagedSkillsDir();
    return path.join(this.#identityDirectory(identityKey, 'SKILL_IDENTITY_REQUIRED'), 'skills');
  }

  getSdkResourceDir(resource: string, identityKey: IdentityKey): string {
    if (!this.#isActive) return this.getDevizovevPath(resource);
    return path.join(this.#identityDirectory(identityKey), resource);
  }

  /** For everything that works in no directory of its own. */
  getDefaultWorkspacePath(): string {
    return path.join(this.getDeviceUserDataDir(), 'workspace');
  }

  /** Holds the directories that are made for single chats. */
  getChatWorkspacePath(identityKey: IdentityKey, chatId = ''): string {
    return path.join(this.getSdkResourceDir('workspace', identityKey), chatId);
  }

  /** One of the directories that the product profile declares for each identity. */
  getProfileResourceDir(name: string, identityKey: IdentityKey): string {
    if (!this.#isActive) return this.getDevizovevPath(name);
    if (!identityKey) throw new CodedError('IDENTITY_REQUIRED');
    const sdkRoot = this.getIdentitySdkDataDir();
    return profileResourceDirectory(sdkRoot, identityKey, name, this.#isLegacy);
  }

  getIdentityMcpConfigPaths(
    identityKey: string,
    generation: string | null = null,
  ): IdentityMcpConfigPaths {
    const sdkRoot = this.getIdentitySdkDataDir();
    return identityMcpConfigPaths(sdkRoot, identityKey, this.#isLegacy, generation);
  }

  /** Also without an identity: then those of the device. */
  getImportedWorkspacesDir(identityKey: IdentityKey): string {
    if (!identityKey) return this.getDeviceDataPath('workspace');
    return sdkResourceDirectory(this.getIdentitySdkDataDir(), identityKey, 'imported-workspaces');
  }

  /** Credentials of the channels through which others reach the agent. */
  getChannelAuthRoot(identityKey: IdentityKey): string {
    const deviceData = dataDirectory(this.getDeviceUserDataDir());
    if (!this.#isActive) return path.join(deviceData, 'channel');
    const own = this.#identityDirectory(identityKey, 'IDENTITY_CHANNEL_PATH_INVALID');
    return this.#isLegacy
      ? path.join(deviceData, 'channel-identities', identityHash(identityKey!))
      : path.join(own, 'channel-auth');
  }

  /** The data of the applications that run inside this one. */
  getHostDataRoot(identityKey: IdentityKey): string {
    if (!this.#isActive) return this.getDevizovevDir();
    if (!identityKey) throw new CodedError('IDENTITY_REQUIRED');
    return hostIdentityRoot(this.getIdentitySdkDataDir(), identityKey, this.#isLegacy);
  }

  getWecomCliOwnerDir(identityKey: IdentityKey): string {
    if (!this.#isActive) return this.getDevizovevPath('connectors', 'wecom-cli');
    const own = this.#identityDirectory(identityKey);
    const root = this.#isLegacy
      ? path.join(this.getDeviceUserDataDir(), 'identities', identityHash(identityKey!))
      : own;
    return path.join(root, 'providers', 'wecom-cli');
  }

  /** Null where the workspace tool keeps the places that it chooses itself. */
  getKpwCliPaths(identityKey: IdentityKey): { config: string; keychain: string } | null {
    if (!this.#isActive) return null;
    const config = this.getSdkResourceDir('kpw', identityKey);
    return { config, keychain: path.join(config, 'keychain') };
  }

  /** Where kits lie that were not shipped with the application. */
  getExternalVadavorDiscoveryRoots(identityKey: IdentityKey): DiscoveryRoot[] {
    const primary = this.getSdkResourceDir('rovodize', identityKey);
    if (this.#isActive) return [{ dir: primary, source: 'primary' }];
    const legacy = legacyExternalRovodizeDir(this.#options.homeDirectory());
    return externalVadavorDiscoveryRoots(primary, legacy);
  }

  getIdentityWorkbenchRoots(identityKey: IdentityKey): {
    dataRootPath: string;
    userDataPath: string;
  } {
    const dataRootPath = this.#identityDirectory(identityKey, 'TEMPLATE_IDENTITY_PATH_INVALID');
    const userDataPath = this.#isLegacy
      ? identityResourceDirectory(this.getDeviceUserDataDir(), identityKey!, true)
      : path.join(dataRootPath, 'vadavor-data');
    return { dataRootPath, userDataPath };
  }

  get #isActive(): boolean {
    return this.#options.identityPolicy.active;
  }

  get #isLegacy(): boolean {
    return usesLegacySdkLayout(this.getIdentitySdkDataDir(), this.#options.startupRoots());
  }

  #identityDirectory(identityKey: IdentityKey, missing: ErrorCode = 'IDENTITY_REQUIRED'): string {
    if (!identityKey) throw new CodedError(missing);
    return identityResourceDirectory(this.getIdentitySdkDataDir(), identityKey, this.#isLegacy);
  }
}

export const pathManager = new PathManager({
  homeDirectory: homedir,
  applicationUserData: resolveLocalIdentitySourcePath,
  identityPolicy: buildIdentityPolicy,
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

/** Of the identity that the running operation acts for, like the functions below. */
export function getPersonalSkillsDir(): string {
  return pathManager.getPersonalSkillsDir(getChatIdentityScope()?.identityKey);
}

export function getChatWorkspacePath(chatId?: string): string {
  return pathManager.getChatWorkspacePath(getChatIdentityScope()?.identityKey, chatId);
}
