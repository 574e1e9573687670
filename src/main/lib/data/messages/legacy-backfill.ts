import path from 'node:path';
import { Worker } from 'node:worker_threads';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { getDatabase } from '../db/database.ts';
import { hasPendingSubChats } from './legacy-messages.ts';
import { countIfIncomplete } from './search-index.ts';
import { bumpMessageWriteVersion } from './write-versions.ts';

/** What the worker thread posts to the main thread. */
export type BackfillReport =
  | { type: 'log'; level: keyof CategoryLogger; message: string; fields: unknown }
  | { type: 'migrated'; subChatId: string };

/** Up to so many messages are counted here. A worker leaves 5 MB of memory in use, even if it finds nothing to do. */
const maxMessagesToCount = 2000;

interface Deps {
  createWorker?: (databaseFile: string) => Worker;
  log?: CategoryLogger;
}

/**
 * Migrates legacy conversations and checks the search index in a worker thread. Stopping it early is safe:
 * each sub-chat is one transaction, and the rest is migrated on demand or at the next start.
 */
export function startLegacyBackfill({
  createWorker = createBundledWorker,
  log = createCategoryLogger('LegacyMessages'),
}: Deps = {}): AsyncDispose {
  if (!mayHaveWork()) return () => {};
  const worker = createWorker(getDatabase().$client.name);
  worker.on('message', (report: BackfillReport) => {
    if (report.type === 'migrated') bumpMessageWriteVersion(report.subChatId);
    else log[report.level](report.message, report.fields);
  });
  worker.on('error', (error) => log.error('Failed to backfill legacy messages', { error }));
  worker.unref();
  const exited = new Promise((resolve) => worker.once('exit', resolve));
  return async () => {
    // Terminating a thread in the middle of a native SQLite call can crash the process.
    worker.ref();
    worker.postMessage('stop');
    await exited;
  };
}

function mayHaveWork(): boolean {
  const { $client } = getDatabase();
  const newest = $client.prepare<[], number>('SELECT ifnull(max(row_id), 0) FROM messages').pluck();
  return (
    newest.get()! > maxMessagesToCount ||
    hasPendingSubChats() ||
    countIfIncomplete($client) !== undefined
  );
}

function createBundledWorker(databaseFile: string): Worker {
  const script = path.join(applicationDirectory(), 'dist/main/legacy-backfill-worker.js');
  return new Worker(script, { workerData: databaseFile });
}
