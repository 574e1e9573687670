import { mkdirSync } from 'node:fs';
import path from 'node:path';
import Database from '#platform/system/sqlite.ts';
import { delay } from '#shared/async/abort.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorCode } from '#shared/errors.ts';

/**
 * Takes a lock across processes, or returns null if it is held. The lock is an open SQLite transaction, which the
 * system ends with its process, so no stale lock ever has to be taken over.
 */
export function tryPreparationLock(lockPath: string): Dispose | null {
  mkdirSync(path.dirname(lockPath), { recursive: true });
  let database: Database.Database | undefined;
  try {
    database = new Database(lockPath, { timeout: 0 });
    database.exec('BEGIN IMMEDIATE');
    return () => void database?.close();
  } catch (error) {
    database?.close();
    if (errorCode(error)?.startsWith('SQLITE_BUSY')) return null;
    throw error;
  }
}

/** Waits for the lock and returns its release. */
export async function acquirePreparationLock(
  lockPath: string,
  timeoutMs = 600_000,
): Promise<Dispose> {
  const deadline = Date.now() + timeoutMs;
  for (;;) {
    const release = tryPreparationLock(lockPath);
    if (release) return release;
    if (Date.now() >= deadline) throw new Error('等待宿主运行时安装锁超时');
    await delay(200);
  }
}
