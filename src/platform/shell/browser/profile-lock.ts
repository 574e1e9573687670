import { readlinkSync } from 'node:fs';
import path from 'node:path';
import { delay } from '#shared/async/abort.ts';

const longestWaitMs = 3000;

/**
 * Waits until the browser of a crashed instance has ended. A browser that meets another one in its profile can hang for
 * half a minute.
 */
export async function untilProfileIsFree(profileDirectory: string): Promise<void> {
  const lock = path.join(profileDirectory, 'SingletonLock');
  const deadline = Date.now() + longestWaitMs;
  while (isHeld(lock) && Date.now() < deadline) await delay(20);
}

/** The lock is a link to "<host>-<pid>". It can outlive its process. */
function isHeld(lock: string): boolean {
  try {
    const pid = Number(readlinkSync(lock).split('-').pop());
    return pid > 0 && process.kill(pid, 0);
  } catch {
    return false;
  }
}
