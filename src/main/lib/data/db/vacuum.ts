import { setImmediate } from 'node:timers/promises';
import { getDatabase } from './database.ts';

/** Of 4 kB each. So many free ones are left alone, since new rows will need them soon. */
const keptPages = 2048;
const pagesAtOnce = 256;

/** Gives space back to the disk after much was deleted, in steps too short to be felt. */
export async function vacuumFreelist(): Promise<void> {
  const { $client } = getDatabase();
  const countFreePages = () => $client.pragma('freelist_count', { simple: true }) as number;
  for (let free = countFreePages(); free > keptPages && $client.open; await setImmediate()) {
    $client.pragma(`incremental_vacuum(${pagesAtOnce})`);
    const left = countFreePages();
    // A file from elsewhere may not be able to shrink.
    if (left >= free) return;
    free = left;
  }
}
