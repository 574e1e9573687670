import { homedir } from 'node:os';
import path from 'node:path';
import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import {
  BASE_DEVIZOVEV_DIR_NAME,
  resolveLocalIdentitySourcePath,
} from '#main/lib/system/identity-startup/source-directories.ts';
import {
  readIdentityStartupRoots,
  type IdentityStartupRoots,
} from '#main/lib/system/identity-startup/startup-roots.ts';
import { CodedError } from '#shared/errors.ts';
import { buildIdentityPolicy, type LocalIdentityPhasePolicy } from '#shared/identity-phase.ts';
import {
  database,
  identityMcpConfigPaths,
  selectiveDatabase,
  type DatabaseLocation,
} from './data-locations.ts';
import { identityResourceDirectory, usesLegacySdkLayout } from './path-layout.ts';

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

  /** For the resources that the product's profile declares. */
  getProfileResourceDir(name: string, identityKey: IdentityKey): string {
    if (!this.#isActive) return this.getDevizovevPath(name);
    return path.join(this.#identityDirectory(identityKey), 'profile', name);
  }

  getIdentityMcpConfigPaths(
    identityKey: string,
    generation: string | null = null,
  ): ReturnType<typeof identityMcpConfigPaths> {
    const sdkRoot = this.getIdentitySdkDataDir();
    return identityMcpConfigPaths(sdkRoot, identityKey, this.#isLegacy, generation);
  }

  getImportedWorkspacesDir(identityKey: IdentityKey): string {
    if (!identityKey) return this.getDevizovevPath('workspace');
    // The first layout never had these, so they lie in the same place in both.
    const directory = identityResourceDirectory(this.getIdentitySdkDataDir(), identityKey);
    return path.join(directory, 'imported-workspaces');
  }

  getChannelAuthRoot(identityKey: IdentityKey): string {
    const shared = path.join(this.getDeviceUserDataDir(), 'data');
    if (!this.#isActive) return path.join(shared, 'channel');
    const directory = this.#identityDirectory(identityKey, 'IDENTITY_CHANNEL_PATH_INVALID');
    if (!this.#isLegacy) return path.join(directory, 'channel-auth');
    return path.join(shared, 'channel-identities', path.basename(directory));
  }

  /** The data of the applications that run inside this one. */
  getHostDataRoot(identityKey: IdentityKey): string {
    if (!this.#isActive) return this.getDevizovevDir();
    const directory = this.#identityDirectory(identityKey);
    if (!this.#isLegacy) return path.join(directory, 'nkapp');
    const digest = path.basename(directory);
    return path.join(this.getIdentitySdkDataDir(), 'nkapp-identities', digest);
  }

  getWecomCliOwnerDir(identityKey: IdentityKey): string {
    if (!this.#isActive) return this.getDevizovevPath('connectors', 'wecom-cli');
    const directory = this.#identityDirectory(identityKey);
    const owner = this.#isLegacy
      ? path.join(this.getDeviceUserDataDir(), 'identities', path.basename(directory))
      : directory;
    return path.join(owner, 'providers', 'wecom-cli');
  }

  /** Nothing where identities share their data: that command-line tool then uses its own places. */
  getKpwCliPaths(identityKey: IdentityKey): { config: string; keychain: string } | null {
    if (!this.#isActive) return null;
    const config = this.getSdkResourceDir('kpw', identityKey);
    return { config, keychain: path.join(config, 'keychain') };
  }

  getIdentityWorkbenchRoots(identityKey: IdentityKey): {
    dataRootPath: string;
    userDataPath: string;
  } {
    const dataRootPath = this.#identityDirectory(identityKey, 'TEMPLATE_IDENTITY_PATH_INVALID');
    const userDataPath = this.#isLegacy
      ? path.join(this.getDeviceUserDataDir(), 'identity-data', 'v1', path.basename(dataRootPath))
      : path.join(dataRootPath, 'vadavor-data');
    return { dataRootPath, userDataPath };
  }

  /** Where tasks without a project run. */
  getDefaultWorkspacePath(): string {
    return path.join(this.getDeviceUserDataDir(), 'workspace');
  }

  /** The directories of single chats, each named by its chat. */
  getChatWorkspacePath(identityKey: IdentityKey, chatId = ''): string {
    return path.join(this.getSdkResourceDir('workspace', identityKey), chatId);
  }

  get #isActive(): boolean {
    return this.#options.identityPolicy.active;
  }

  get #isLegacy(): boolean {
    return usesLegacySdkLayout(this.getIdentitySdkDataDir(), this.#options.startupRoots());
  }

  #identityDirectory(identityKey: IdentityKey, missing = 'IDENTITY_REQUIRED'): string {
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

/** For what belongs to the device, whoever is signed in. Today that is the agent's home as well. */
export function getDeviceDataPath(...segments: string[]): string {
  return pathManager.getDevizovevPath(...segments);
}

export function getDeviceUserDataDir(): string {
  return pathManager.getDeviceUserDataDir();
}

export function getIdentitySdkDataDir(): string {
  return pathManager.getIdentitySdkDataDir();
}

export function getDatabaseLocation(userDataPath?: string): DatabaseLocation {
  return pathManager.getDatabaseLocation(userDataPath);
}

export function getManagedSkillsDir(): string {
  return pathManager.getManagedSkillsDir();
}

/** Of the identity that the running operation acts for, like the functions below. */
export function getPersonalSkillsDir(): string {
  return pathManager.getPersonalSkillsDir(getChatIdentityScope()?.identityKey);
}

export function getChatWorkspacePath(chatId?: string): string {
  return pathManager.getChatWorkspacePath(getChatIdentityScope()?.identityKey, chatId);
}

export function getDefaultWorkspacePath(): string {
  return pathManager.getDefaultWorkspacePath();
}
