import { AsyncLocalStorage } from 'node:async_hooks';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { resolveJudgedEntry } from '#platform/system/judged-path.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { type DashboardDisk, localDisk } from './disk.ts';
import { recoverPublications } from './publication.ts';

const log = createCategoryLogger('Dashboards');
const queue = new KeyedMutex();
const holder = new AsyncLocalStorage<{ root: string; isActive: boolean }>();

/**
 * Runs the work while nobody else reads or changes the dashboards of the root. Work that already holds the lock
 * continues at once.
 */
export async function withDashboardRoot<Result>(
  directory: string,
  work: () => Promise<Result>,
  disk: DashboardDisk = localDisk,
): Promise<Result> {
  const root = await resolveJudgedEntry(directory);
  const held = holder.getStore();
  if (held?.isActive && held.root === root) return work();
  const isBlocked = businessAdmission.isBlocked();
  const inTurn = (): Promise<Result> =>
    queue.run(root, async () => {
      if (!businessAdmission.isBlocked()) {
        await recoverPublications(root, disk).catch((error: unknown) => {
          log.error('Failed to recover interrupted publications', { error });
        });
      }
      const own = { root, isActive: true };
      try {
        return await holder.run(own, work);
      } finally {
        own.isActive = false;
      }
    });
  // A migration waits for the work before it moves the dashboards. During one, they can still be read.
  return isBlocked ? inTurn() : businessAdmission.run(inTurn, 'profile.dashboards');
}
