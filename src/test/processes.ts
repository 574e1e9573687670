import { readFileSync } from 'node:fs';

/** Nobody collects orphans in some containers: a dead one stays as a zombie. */
export function isRunning(pid: number): boolean {
  try {
    return !readFileSync(`/proc/${pid}/stat`, 'utf8').includes(') Z ');
  } catch {
    return false;
  }
}
