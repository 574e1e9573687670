import { homedir } from 'node:os';
import path from 'node:path';
import {
  BASE_DEVIZOVEV_DIR_NAME,
  resolveLocalIdentitySourcePath,
} from '#main/lib/data/paths/source-directories.ts';
import {
  installIdentityStartupRoots,
  readIdentityStartupRoots,
  type SelectiveRoots,
} from '#main/lib/data/paths/startup-roots.ts';
import { CodedError } from '#shared/errors.ts';
import { buildIdentityPolicy, type LocalIdentityPhasePolicy } from '#shared/identity-phase.ts';
import { isHarmony } from '../entry-names.ts';
import { bindSourceRoots } from './bind-source-roots.ts';
import { createSelectiveDurability } from './durability.ts';
import {
  acquireSingleInstanceLockWithRecovery,
  assertSelectiveSourceExclusive,
  lockPath,
  readLockOwner,
} from './instance-lock.ts';
import {
  type IdentityIsolationStartup,
  installIdentityIsolationStartup,
  resolveIdentityIsolationStartup,
} from './isolation-flag.ts';
import { hasLegacyFreshIdentitySource } from './legacy-layout.ts';
import { restoreIsolationFlag } from './published-job.ts';
import {
  assertSelectivePlatformSupported,
  type SourceInstanceLease,
  sourceInstanceLease,
} from './source-instance-lease.ts';
import { installLocalIdentityStartup } from './startup-snapshot.ts';
import { ensureUserDataDirWritable } from './user-data-check.ts';

interface Launch {
  /** The user-data directory that the entry chose. */
  userData: string;
  /** Requests the shell's single-instance lock. Returns true again if this process already holds it. */
  requestLock: () => boolean;
  platform?: string;
  policy?: Pick<LocalIdentityPhasePolicy, 'active'>;
  lease?: SourceInstanceLease;
  /** The device's directories. */
  source?: SelectiveRoots;
}

/** Acquires the lease that `bootstrap` requires on HarmonyOS. Does nothing on other platforms. */
export async function prepareBootstrap(launch: Launch): Promise<void> {
  const { userData, platform, policy = buildIdentityPolicy, lease = sourceInstanceLease } = launch;
  if (!isHarmony(platform) || !policy.active) return;
  ensureUserDataDirWritable(userData);
  await lease.acquire(userData);
}

/**
 * Takes ownership of the device's data and fixes, for the life of the process, which part of it this launch
 * uses. Returns false without installing anything if another instance owns the data.
 */
export function bootstrap(launch: Launch): boolean {
  const { platform, lease, policy = buildIdentityPolicy, source = getDeviceSource() } = launch;
  if (readIdentityStartupRoots()) return true;
  if (policy.active) assertSelectivePlatformSupported(platform, lease);
  // A second directory would look like an installation that has lost all its data.
  if (launch.userData !== source.userData) {
    const details = { kind: 'start', path: source.userData };
    throw new CodedError('SELECTIVE_STARTUP_DIRECTORY_MISMATCH', { details });
  }
  ensureUserDataDirWritable(source.userData);
  bindSourceRoots(source);
  if (policy.active && !isHarmony(platform) && !acquireSingleInstanceLock(launch)) return false;

  if (policy.active) {
    const assertExclusive = () => assertSelectiveSourceExclusive(source.userData);
    restoreIsolationFlag(source, createSelectiveDurability(assertExclusive));
  }
  const isolation = resolveIdentityIsolationStartup(source);
  if (isolation.unavailablePath) {
    const details = { kind: 'start', path: isolation.unavailablePath };
    throw new CodedError('IDENTITY_ENVIRONMENT_UNAVAILABLE', { details });
  }
  if (isolation.active && !policy.active) throw new CodedError('IDENTITY_READER_REQUIRED');
  if (policy.active) installStartupState(source, isolation);
  return true;
}

/** Returns whether this process holds the single-instance lock. Always true on HarmonyOS. */
export function acquireSingleInstanceLock({ userData, requestLock, platform }: Launch): boolean {
  if (isHarmony(platform)) {
    requestLock();
    return true;
  }
  if (acquireSingleInstanceLockWithRecovery({ userDataPath: userData, requestLock })) return true;
  assertOwnerIsLocal(userData);
  return false;
}

function getDeviceSource(): SelectiveRoots {
  const sdkRoot = path.join(homedir(), BASE_DEVIZOVEV_DIR_NAME);
  return { userData: resolveLocalIdentitySourcePath(), sdkRoot };
}

function installStartupState(source: SelectiveRoots, isolation: IdentityIsolationStartup): void {
  installIdentityIsolationStartup(isolation);
  const names = { sdkDirName: BASE_DEVIZOVEV_DIR_NAME, deviceSdkDirName: BASE_DEVIZOVEV_DIR_NAME };
  const { active } = isolation;
  if (active) {
    installIdentityStartupRoots(source, active.roots, { databaseKind: 'migration' });
    installLocalIdentityStartup({ version: 2, mode: 'isolated', jobId: active.jobId, ...names });
  } else if (hasLegacyFreshIdentitySource(source.userData)) {
    installIdentityStartupRoots(source, source, { sdkLayout: 'legacy-v1' });
  } else {
    installIdentityStartupRoots(source, source);
    installLocalIdentityStartup({ version: 2, mode: 'shared', ...names });
  }
}

/** Throws if the lock belongs to another computer that shares the directory; a launch cannot be handed to it. */
function assertOwnerIsLocal(userData: string): void {
  const owner = readLockOwner(userData);
  if (!owner || owner.isLocal) return;
  const details = { kind: 'start', host: owner.host, path: lockPath(userData) };
  throw new CodedError('INSTANCE_ON_ANOTHER_HOST', { details });
}
