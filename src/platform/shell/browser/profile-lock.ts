import { readlinkSync, rmSync } from 'node:fs';
import { hostname } from 'node:os';
import path from 'node:path';
import { delay } from '#shared/async/abort.ts';

const longestWaitMs = 3000;

/**
 * Waits until the browser of a crashed instance has ended. A browser that meets another one in its profile can hang for
 * half a minute. It would wait forever at a lock from before this computer got its present name, so that is removed:
 * only one instance uses our profiles.
 */
export async function untilProfileIsFree(profileDirectory: string): Promise<void> {
  const lock = path.join(profileDirectory, 'SingletonLock');
  const deadline = Date.now() + longestWaitMs;
  while (isRunning(readOwner(lock)?.pid) && Date.now() < deadline) await delay(20);
  const owner = readOwner(lock);
  if (owner && owner.host !== hostname()) rmSync(lock, { force: true });
}

/** The lock is a link to "<host>-<pid>". It can outlive its process. */
function readOwner(lock: string): { host: string; pid: number } | undefined {
  try {
    const [, host, pid] = /^(.*)-(\d+)$/s.exec(readlinkSync(lock)) ?? [];
    return host === undefined ? undefined : { host, pid: Number(pid) };
  } catch {
    return undefined;
  }
}

function isRunning(pid = 0): boolean {
  try {
    return pid > 0 && process.kill(pid, 0);
  } catch {
    return false;
  }
}
