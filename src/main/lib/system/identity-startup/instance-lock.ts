import { spawnSync } from 'node:child_process';
import { existsSync, lstatSync, readFileSync, rmSync, unlinkSync } from 'node:fs';
import { hostname } from 'node:os';
import path from 'node:path';
import { readNote } from '#platform/shell/native/lock-notes.ts';
import { nativeSystem } from '#platform/shell/native/systems.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import { isHarmony } from '../entry-names.ts';
import { sourceInstanceLease } from './source-instance-lease.ts';

/** The links beside the lock tell other launches how to reach its owner. */
const companionNames = ['SingletonSocket', 'SingletonCookie', 'SingletonDirectory'];
const largestPid = 2 ** 31 - 1;

interface LockLink {
  target: string;
  /** Changes when the link is recreated, even with the same target. */
  version: string;
}

interface Companion {
  file: string;
  link: LockLink | null;
}

interface LockOwner {
  host: string;
  pid: number;
  /** False if the lock was taken on another computer that shares the directory. */
  isLocal: boolean;
}

interface LockOptions {
  userDataPath: string;
  /** Requests the shell's lock and returns whether it was granted. */
  requestLock: () => boolean;
  warn?: (message: string) => void;
}

/** Takes the single-instance lock, after removing the stale lock of a crashed instance if necessary. */
export function acquireSingleInstanceLockWithRecovery({
  userDataPath,
  requestLock,
  warn = console.warn,
}: LockOptions): boolean {
  if (requestLock()) return true;
  try {
    return cleanupStaleLocks(userDataPath) && requestLock();
  } catch (error) {
    warn(`Failed to clean stale single instance lock (${errorCode(error) ?? 'UNKNOWN'})`);
    return false;
  }
}

/** Throws `SELECTIVE_EXCLUSIVE_LOCK_REQUIRED` unless this process owns the user-data directory. */
export function assertSelectiveSourceExclusive(
  userDataPath: string,
  platform: string = process.platform,
): void {
  if (isHarmony(platform)) {
    sourceInstanceLease.assert(userDataPath);
    return;
  }
  const owner = readLockOwner(userDataPath);
  if (!owner?.isLocal || owner.pid !== process.pid) {
    throw new CodedError('SELECTIVE_EXCLUSIVE_LOCK_REQUIRED');
  }
}

/** Returns the path of the shell's lock link, whose target names the owning process. */
export function lockPath(userDataPath: string): string {
  return path.join(userDataPath, 'SingletonLock');
}

/** Returns the current or last owner of the lock. */
export function readLockOwner(userDataPath: string): LockOwner | null {
  const [socket, , directory] = readCompanions(userDataPath);
  return ownerOf(readLockLink(lockPath(userDataPath)), findTemporaryDirectory(socket, directory));
}

/**
 * Removes the lock of a dead process on this computer and returns whether it did. Each link is read again just
 * before its removal, so that a lock that another instance has taken in the meantime stays.
 */
export function cleanupStaleLocks(
  userDataPath: string,
  platform: string = process.platform,
): boolean {
  // There, the lock of a dead process goes with it.
  if (nativeSystem(platform).holdFile) return false;
  const lockFile = lockPath(userDataPath);
  const lock = readLockLink(lockFile);
  const companions = readCompanions(userDataPath);
  const [socket, , directory] = companions;
  const temporaryDirectory = findTemporaryDirectory(socket, directory);
  const owner = ownerOf(lock, temporaryDirectory);
  if (!lock || !owner?.isLocal) return false;
  const isOwned =
    isRunning(owner.pid, socket?.link?.target, platform) &&
    !(platform === 'darwin' && isYounger(owner.pid, lockFile));
  if (isOwned || !isSameLink(readLockLink(lockFile), lock)) return false;
  // The directory goes before the links, or a crash in between would leave nothing that names it.
  removeTemporaryDirectory(temporaryDirectory);
  for (const { file, link } of companions) {
    if (!isSameLink(readLockLink(lockFile), lock)) return false;
    const current = readLockLink(file);
    if (!current) continue;
    if (!isSameLink(current, link)) return false;
    unlinkSync(file);
  }
  if (!isSameLink(readLockLink(lockFile), lock)) return false;
  unlinkSync(lockFile);
  return true;
}

function readCompanions(userDataPath: string): Companion[] {
  return companionNames.map((name) => {
    const file = path.join(userDataPath, name);
    return { file, link: readLockLink(file) };
  });
}

function findTemporaryDirectory(socket?: Companion, directory?: Companion): string | undefined {
  if (directory?.link) return directory.link.target;
  return socket?.link ? path.dirname(socket.link.target) : undefined;
}

/** Removes the temporary directory that held the dead process's socket. */
function removeTemporaryDirectory(directory = ''): void {
  // Other programs use the same link names, so only a directory with our shell's name pattern is deleted.
  if (!/^\/.*\/instance-\w{6}$/s.test(directory)) return;
  try {
    rmSync(directory, { recursive: true, force: true });
  } catch {
    // The dead process's browser may still be writing there. The start does not depend on this clean-up.
  }
}

function readLockLink(file: string): LockLink | null {
  const stat = lstatSync(file, { bigint: true, throwIfNoEntry: false });
  if (!stat) return null;
  return { target: readNote(file), version: `${stat.dev}:${stat.ino}:${stat.ctimeNs}` };
}

function ownerOf(lock: LockLink | null, temporaryDirectory = ''): LockOwner | null {
  const [, host, digits] = /^(.+)-(\d+)$/s.exec(lock?.target ?? '') ?? [];
  const pid = Number(digits);
  if (!host || !(pid >= 1 && pid <= largestPid)) return null;
  // A laptop's name can change with the network, but the owner's temporary directory exists only here.
  return { host, pid, isLocal: host === hostname() || existsSync(temporaryDirectory) };
}

function isSameLink(a: LockLink | null, b: LockLink | null): boolean {
  return a !== null && a.target === b?.target && a.version === b.version;
}

/** Returns whether the process has started after the lock was taken. It then only got the number of the owner. */
function isYounger(pid: number, lockFile: string): boolean {
  const env = { ...process.env, LC_ALL: 'C' };
  const { stdout } = spawnSync('ps', ['-o', 'lstart=', '-p', String(pid)], {
    env,
    encoding: 'utf8',
  });
  // The time has no fractions of a second, so a process never seems younger than it is.
  return Date.parse(stdout) > lstatSync(lockFile).mtimeMs;
}

function isRunning(pid: number, socket: string | undefined, platform: string): boolean {
  try {
    process.kill(pid, 0);
  } catch (error) {
    if (errorCode(error) === 'ESRCH') return false;
  }
  // After a reboot, another program may have the same process id, but it does not listen on the socket.
  if (platform !== 'linux' || !socket) return true;
  if (readFileSync('/proc/net/unix', 'utf8').includes(socket)) return true;
  try {
    // The owner may run in a network namespace of its own, for example behind a VPN. Only its own list has its socket.
    return readFileSync(`/proc/${pid}/net/unix`, 'utf8').includes(socket);
  } catch {
    // The process has ended, but its parent has not taken note of it.
    return false;
  }
}
