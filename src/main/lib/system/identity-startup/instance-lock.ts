import { lstatSync, readFileSync, readlinkSync, rmSync, unlinkSync } from 'node:fs';
import { hostname } from 'node:os';
import path from 'node:path';
import { CodedError, errorCode } from '#shared/errors.ts';

/** The links beside the lock say how to reach the process that has it. */
const companionNames = ['SingletonSocket', 'SingletonCookie'];
const largestPid = 2 ** 31 - 1;

interface LockLink {
  target: string;
  /** Another one when the link was made anew, even with the same target. */
  version: string;
}

interface LockOwner {
  host: string;
  pid: number;
}

interface LockOptions {
  userDataPath: string;
  /** Asks the shell for the lock. */
  requestLock: () => boolean;
  warn?: (message: string) => void;
}

/** Takes the lock, if need be from an instance that has died without giving it back. */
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

/** Whoever writes what only one process may write asks first. */
export function assertSelectiveSourceExclusive(userDataPath: string): void {
  const owner = readLockOwner(userDataPath);
  if (owner?.host !== hostname() || owner.pid !== process.pid) {
    throw new CodedError('SELECTIVE_EXCLUSIVE_LOCK_REQUIRED');
  }
}

/** The shell's link that names the process that has the directory. */
export function lockPath(userDataPath: string): string {
  return path.join(userDataPath, 'SingletonLock');
}

/** The process that holds the lock or held it last; several computers may share the directory. */
export function readLockOwner(userDataPath: string): LockOwner | null {
  return ownerOf(readLockLink(lockPath(userDataPath)));
}

/**
 * Removes the lock of a dead process of this computer and answers whether it did. Each link is read again
 * just before it goes, so that a lock that another instance has taken meanwhile stays.
 */
export function cleanupStaleLocks(userDataPath: string): boolean {
  const lockFile = lockPath(userDataPath);
  const lock = readLockLink(lockFile);
  const owner = ownerOf(lock);
  if (!lock || owner?.host !== hostname()) return false;
  const companions = companionNames.map((name) => {
    const file = path.join(userDataPath, name);
    return { file, link: readLockLink(file) };
  });
  if (isRunning(owner.pid, companions[0]?.link?.target)) return false;
  for (const { file, link } of companions) {
    if (!isSameLink(readLockLink(lockFile), lock)) return false;
    const current = readLockLink(file);
    if (!current) continue;
    if (!isSameLink(current, link)) return false;
    unlinkSync(file);
  }
  if (!isSameLink(readLockLink(lockFile), lock)) return false;
  unlinkSync(lockFile);
  removeTemporaryDirectory(companions[0]?.link?.target);
  return true;
}

/** The dead process had its socket in a directory of its own. */
function removeTemporaryDirectory(socket = ''): void {
  // Other programs name their links alike; only what our shell makes is ours to delete.
  const [, directory] = /^(\/.*\/instance-\w{6})\/SingletonSocket$/s.exec(socket) ?? [];
  if (!directory) return;
  try {
    rmSync(directory, { recursive: true, force: true });
  } catch {
    // The browser of the dead process may just be writing there. No start depends on it.
  }
}

function readLockLink(file: string): LockLink | null {
  const stat = lstatSync(file, { bigint: true, throwIfNoEntry: false });
  if (!stat) return null;
  if (!stat.isSymbolicLink()) throw new Error('UNEXPECTED_SINGLETON_FILE');
  return { target: readlinkSync(file), version: `${stat.dev}:${stat.ino}:${stat.ctimeNs}` };
}

function ownerOf(lock: LockLink | null): LockOwner | null {
  const [, host, digits] = /^(.+)-(\d+)$/s.exec(lock?.target ?? '') ?? [];
  const pid = Number(digits);
  return host && pid >= 1 && pid <= largestPid ? { host, pid } : null;
}

function isSameLink(a: LockLink | null, b: LockLink | null): boolean {
  return a !== null && a.target === b?.target && a.version === b.version;
}

function isRunning(pid: number, socket: string | undefined): boolean {
  try {
    process.kill(pid, 0);
  } catch (error) {
    if (errorCode(error) === 'ESRCH') return false;
  }
  // After a restart of the computer another program may have this number. It does not have the socket.
  if (process.platform !== 'linux' || !socket) return true;
  return readFileSync('/proc/net/unix', 'utf8').includes(socket);
}
