import path from 'node:path';
import { StoreWriteLock } from '#main/lib/apps/packages/store/write-lock.ts';
import { delay } from '#shared/async/abort.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** Longer than the application needs to delete old versions. */
const waitMs = 10_000;
const retryMs = 200;

/**
 * Runs `work` while no other process installs or deletes versions. Returns undefined if another one still does after the
 * wait.
 */
export async function runExclusively<Result>(
  installRoot: string,
  log: CategoryLogger,
  work: () => Promise<Result>,
  timeoutMs = waitMs,
): Promise<Result | undefined> {
  const lock = new StoreWriteLock(path.join(installRoot, '.updater.lock'), log);
  const deadline = Date.now() + timeoutMs;
  for (;;) {
    let hasRun = false;
    const result = await lock.tryRun(() => {
      hasRun = true;
      return work();
    });
    if (hasRun || Date.now() >= deadline) return result;
    await delay(retryMs);
  }
}
