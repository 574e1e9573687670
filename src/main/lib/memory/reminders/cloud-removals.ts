import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, updateSetting } from '#main/lib/data/settings/settings.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorName } from '#shared/errors.ts';
import { getCloudMemoryAccess } from '../cloud-memory-access.ts';
import { DEFAULT_AGENT_NAME } from '../store/awareness-paths.ts';

/** The deleted tasks whose notes may still be in the cloud memory. */
const pendingRemovals = defineSetting({
  key: 'internal:cloudMemoryRemovals',
  schema: z.array(z.string()),
  default: [],
  scope: 'identity',
});

const log = createCategoryLogger('AwarenessCleanup');

/** Removes the deleted tasks' notes from the cloud memory. While that fails, `retryCloudRemovals` tries again. */
export function forgetInCloudMemory(chatIds: readonly string[]): void {
  if (!getCloudMemoryAccess().isCloudAccount()) return;
  updateSetting(pendingRemovals, (pending) => [...new Set([...pending, ...chatIds])]);
  void retryCloudRemovals();
}

/** Never rejects. */
export async function retryCloudRemovals(): Promise<void> {
  try {
    const service = getCloudMemoryAccess().getService(DEFAULT_AGENT_NAME);
    const chatIds = service ? getSetting(pendingRemovals) : [];
    if (!service || chatIds.length === 0) return;
    await service.removeSessions(chatIds);
    const removed = new Set(chatIds);
    updateSetting(pendingRemovals, (pending) => pending.filter((id) => !removed.has(id)));
  } catch (error) {
    log.warn('Failed to remove deleted tasks from the cloud memory', {
      errorName: errorName(error),
    });
  }
}
