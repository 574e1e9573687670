import { homedir, hostname } from 'node:os';
import path from 'node:path';
import { CodedError } from '#shared/errors.ts';
import { ensureUserDataDirWritable } from './user-data-check.ts';
import { bindSourceRoots } from './bind-source-roots.ts';
import { acquireSingleInstanceLockWithRecovery, lockPath, readLockOwner } from './instance-lock.ts';
import {
  installIdentityIsolationStartup,
  resolveIdentityIsolationStartup,
} from './isolation-flag.ts';
import { hasLegacyFreshIdentitySource } from './legacy-layout.ts';
import {
  BASE_DEVIZOVEV_DIR_NAME,
  resolveLocalIdentitySourcePath,
} from '#main/lib/data/paths/source-directories.ts';
import { installIdentityStartupRoots } from '#main/lib/data/paths/startup-roots.ts';
import { installLocalIdentityStartup } from './startup-snapshot.ts';

interface Launch {
  argv: readonly string[];
  /** Asks for the lock that one process has at a time. */
  requestLock: () => boolean;
}

/**
 * Makes the device's data this process's own and decides for its whole life which of it the launch works on.
 * Answers false, having decided nothing, when the application runs already.
 */
export function bootstrap({ argv, requestLock }: Launch): boolean {
  const userData = resolveLocalIdentitySourcePath();
  const source = { userData, sdkRoot: path.join(homedir(), BASE_DEVIZOVEV_DIR_NAME) };
  assertNoOtherDirectory(argv, userData);
  ensureUserDataDirWritable(userData);
  bindSourceRoots(source);
  if (!acquireSingleInstanceLockWithRecovery({ userDataPath: userData, requestLock })) {
    assertOwnerIsHere(userData);
    return false;
  }
  const isolation = resolveIdentityIsolationStartup(source);
  if (isolation.unavailablePath) {
    const details = { kind: 'start', path: isolation.unavailablePath };
    throw new CodedError('IDENTITY_ENVIRONMENT_UNAVAILABLE', { details });
  }
  installIdentityIsolationStartup(isolation);

  const names = { sdkDirName: BASE_DEVIZOVEV_DIR_NAME, deviceSdkDirName: BASE_DEVIZOVEV_DIR_NAME };
  const { active } = isolation;
  if (active) {
    installIdentityStartupRoots(source, active.roots, { databaseKind: 'migration' });
    installLocalIdentityStartup({ version: 2, mode: 'isolated', jobId: active.jobId, ...names });
  } else if (hasLegacyFreshIdentitySource(userData)) {
    installIdentityStartupRoots(source, source, { sdkLayout: 'legacy-v1' });
  } else {
    installIdentityStartupRoots(source, source);
    installLocalIdentityStartup({ version: 2, mode: 'shared', ...names });
  }
  return true;
}

/** The data has one place for each account of the computer; another one would be a second, empty system. */
function assertNoOtherDirectory(argv: readonly string[], userData: string): void {
  const option = '--user-data-dir';
  const given = argv.find((argument) => argument.startsWith(option));
  if (!given || path.resolve(given.slice(option.length + 1)) === userData) return;
  const details = { kind: 'start', path: userData };
  throw new CodedError('SELECTIVE_STARTUP_DIRECTORY_MISMATCH', { details });
}

/** An instance on another computer that has the same directory cannot be told of this launch. */
function assertOwnerIsHere(userData: string): void {
  const host = readLockOwner(userData)?.host;
  if (!host || host === hostname()) return;
  const details = { kind: 'start', host, path: lockPath(userData) };
  throw new CodedError('INSTANCE_ON_ANOTHER_HOST', { details });
}
