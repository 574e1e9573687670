import { setImmediate } from 'node:timers/promises';
import type Database from 'better-sqlite3';
import { getDatabase } from './database.ts';

const INCREMENTAL_VACUUM_BATCH_PAGES = 256;
const INCREMENTAL_VACUUM_MAX_BATCHES = 64;
const INCREMENTAL_VACUUM_MAX_MS = 8;
/** This much free space is kept, because new rows will soon reuse it. */
const FREELIST_LOW_WATER_BYTES = 8 * 1024 * 1024;

interface VacuumOptions {
  batchPages?: number;
  maxBatches?: number;
  maxMs?: number;
  lowWaterBytes?: number;
  /** A monotonic clock in milliseconds. */
  now?: () => number;
}

interface VacuumResult {
  batches: number;
  freedBytes: number;
  elapsedMs: number;
  stoppedBy: 'no-freelist' | 'low-water' | 'max-batches' | 'max-ms' | 'no-progress';
}

/** Returns free pages to the file system after a bulk deletion, yielding to the event loop between runs. */
export async function vacuumFreelist(): Promise<void> {
  const { $client } = getDatabase();
  while ($client.open) {
    const { stoppedBy } = vacuumFreelistWithinBudget($client);
    if (!stoppedBy.startsWith('max-')) return;
    await setImmediate();
  }
}

/** Frees pages in batches until the low-water mark is reached or the budget is spent. */
export function vacuumFreelistWithinBudget(
  client: Database.Database,
  options: VacuumOptions = {},
): VacuumResult {
  const {
    batchPages = INCREMENTAL_VACUUM_BATCH_PAGES,
    maxBatches = INCREMENTAL_VACUUM_MAX_BATCHES,
    maxMs = INCREMENTAL_VACUUM_MAX_MS,
    lowWaterBytes = FREELIST_LOW_WATER_BYTES,
    now = () => performance.now(),
  } = options;
  const pageSize = client.pragma('page_size', { simple: true }) as number;
  const countFreePages = () => client.pragma('freelist_count', { simple: true }) as number;
  const startPages = countFreePages();
  const start = now();
  let pages = startPages;
  let batches = 0;
  const end = (stoppedBy: VacuumResult['stoppedBy']): VacuumResult => ({
    batches,
    freedBytes: (startPages - pages) * pageSize,
    elapsedMs: batches === 0 ? 0 : now() - start,
    stoppedBy,
  });
  if (pages === 0) return end('no-freelist');
  while (pages * pageSize > lowWaterBytes) {
    if (batches >= maxBatches) return end('max-batches');
    if (now() - start >= maxMs) return end('max-ms');
    client.pragma(`incremental_vacuum(${batchPages})`);
    batches += 1;
    const left = countFreePages();
    // A file that was created without incremental auto-vacuum cannot shrink.
    if (left >= pages) return end('no-progress');
    pages = left;
  }
  return end('low-water');
}
