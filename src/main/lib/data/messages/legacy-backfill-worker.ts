// The entry point of the worker thread that `startLegacyBackfill` starts.

import { parentPort, workerData } from 'node:worker_threads';
import type { CategoryLogger } from '#shared/logger.ts';
import { connectDatabase } from '../db/open-database.ts';
import type { BackfillReport } from './legacy-backfill.ts';
import { backfillMessagesFromSubChats } from './legacy-messages.ts';
import { backfillMessagesFts } from './search-index.ts';

const post = (report: BackfillReport) => parentPort?.postMessage(report);
const forward = (level: keyof CategoryLogger) => (message: string, fields?: unknown) =>
  post({ type: 'log', level, message, fields });
const log: CategoryLogger = {
  debug: forward('debug'),
  info: forward('info'),
  warn: forward('warn'),
  error: forward('error'),
};

const database = connectDatabase(workerData as string);
parentPort?.once('message', () => {
  database.$client.close();
  // In a worker, this ends only the thread.
  process.exit();
});
parentPort?.unref();
try {
  const onMigrated = (subChatId: string) => post({ type: 'migrated', subChatId });
  await backfillMessagesFromSubChats(database, { log, onMigrated });
  await backfillMessagesFts(database, log);
} finally {
  database.$client.close();
}
