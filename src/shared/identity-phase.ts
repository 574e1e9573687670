import { buildValues } from './build-values.ts';

/** The formats of stored data, oldest first. This release writes only "off" and "phase7". */
const stages = ['off', 'phase1a', 'phase1b', 'phase2', 'phase3', 'phase4', 'phase6', 'phase7'];

export type LocalIdentityReleaseMode = 'off' | 'phase7';

const identityPlatforms = ['darwin', 'win32', 'linux', 'openharmony'];

/** Returns the mode of a package for the platform. A build without a target platform isolates identities. */
export function resolveLocalIdentityReleaseMode(platform: string): LocalIdentityReleaseMode {
  return platform === '' || identityPlatforms.includes(platform) ? 'phase7' : 'off';
}

/**
 * The mode this build ships in. It belongs to the package and never comes from remote configuration,
 * because it decides the format of what is on the disk.
 */
export const DEFAULT_LOCAL_IDENTITY_RELEASE_MODE = resolveLocalIdentityReleaseMode(
  buildValues.targetPlatform,
);

/** Whether each identity owns its data, which areas work in that mode, and how the main database is named. */
export type LocalIdentityPhasePolicy = Readonly<{
  stage: LocalIdentityReleaseMode;
  active: boolean;
  desktopChat: boolean;
  search: boolean;
  completionSync: boolean;
  desktopNotifications: boolean;
  cron: boolean;
  im: boolean;
  memory: boolean;
  databaseFilename: string;
}>;

const everyArea = {
  desktopChat: true,
  search: true,
  completionSync: true,
  desktopNotifications: true,
  cron: true,
  im: true,
  memory: true,
};

export const OFF_POLICY: LocalIdentityPhasePolicy = Object.freeze({
  ...everyArea,
  stage: 'off',
  active: false,
  databaseFilename: 'agents.db',
});

export function resolveLocalIdentityPhasePolicy(releaseMode = 'off'): LocalIdentityPhasePolicy {
  if (releaseMode === 'off') return OFF_POLICY;
  if (releaseMode !== 'phase7') throw new Error('Invalid local identity release mode');
  return Object.freeze({
    ...everyArea,
    stage: 'phase7',
    active: true,
    databaseFilename: 'agents.identity-v2.db',
  });
}

/**
 * Returns whether a build of the stage `reader` can read `data`. Each identity format reads the earlier ones,
 * but never shared data ("off").
 */
export function canReadLocalIdentityStage(reader: string, data: string): boolean {
  const readerStage = stages.indexOf(reader);
  const dataStage = stages.indexOf(data);
  if (readerStage === -1 || dataStage === -1) return false;
  return readerStage === dataStage || (dataStage > 0 && dataStage < readerStage);
}

export const buildIdentityPolicy = resolveLocalIdentityPhasePolicy(
  DEFAULT_LOCAL_IDENTITY_RELEASE_MODE,
);

/** Whether this release runs in identity mode, in which every identity has its own data. */
export const IS_LOCAL_IDENTITY_PHASE1A = buildIdentityPolicy.active;
export const IS_LOCAL_IDENTITY_DESKTOP_NOTIFICATIONS_ENABLED =
  buildIdentityPolicy.desktopNotifications;
/** Whether scheduled tasks run while identities are isolated. */
export const IS_LOCAL_IDENTITY_CRON_ENABLED = buildIdentityPolicy.cron;
/** Whether messaging channels run while identities are isolated. */
export const IS_LOCAL_IDENTITY_IM_ENABLED = buildIdentityPolicy.im;
/** Whether the agent has a memory while identities are isolated. */
export const IS_LOCAL_IDENTITY_MEMORY_ENABLED = buildIdentityPolicy.memory;
