import type Database from 'better-sqlite3';

interface VacuumOptions {
  batchPages?: number;
  maxBatches?: number;
  maxMs?: number;
  /** Free space that is left alone, since new rows will need it soon. */
  lowWaterBytes?: number;
  /** Milliseconds that only grow. */
  now?: () => number;
}

export interface VacuumResult {
  batches: number;
  freedBytes: number;
  elapsedMs: number;
  stoppedBy: 'no-freelist' | 'low-water' | 'max-batches' | 'max-ms' | 'no-progress';
}

/** Gives space back to the disk after much was deleted, in steps too short to be felt. */
export function vacuumFreelistWithinBudget(
  client: Database.Database,
  {
    batchPages = 256,
    maxBatches = 64,
    maxMs = 50,
    lowWaterBytes = 8 * 1024 * 1024,
    now = () => performance.now(),
  }: VacuumOptions = {},
): VacuumResult {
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
    if (left >= pages) return end('no-progress');
    pages = left;
  }
  return end('low-water');
}
