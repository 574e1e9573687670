import { readFileSync } from 'node:fs';

/** Returns whether the process is alive. Zombies count as dead, because some containers never reap orphans. */
export function isRunning(pid: number): boolean {
  try {
    return !readFileSync(`/proc/${pid}/stat`, 'utf8').includes(') Z ');
  } catch {
    return false;
  }
}
