import { Emitter } from '#shared/async/emitter.ts';
import { identityTransaction } from '../ownership.ts';

export interface SidebarPinnedChange {
  /** The order ids that were pinned or unpinned. */
  taskIds: string[];
  /** The members of the automation groups among them. */
  affectedChatIds?: string[];
}

const changes = new Emitter<SidebarPinnedChange>();
/** The changes that wait for the outermost sidebar transaction to commit. */
const pending: Required<SidebarPinnedChange>[] = [];
let openScopes = 0;

export const onSidebarPinnedChanged = changes.on;

/** Publishes a change of pins, or holds it back while a sidebar transaction is open. */
export function enqueueSidebarPinnedChange(
  taskIds: string[],
  affectedChatIds: string[] = [],
): void {
  if (taskIds.length === 0) return;
  pending.push({ taskIds, affectedChatIds });
  if (openScopes === 0) publishPending();
}

/** Runs `work` in a transaction and then publishes its pin changes as one event. A rollback discards them. */
export function withSidebarTaskLayoutTransaction<Result>(work: () => Result): Result {
  const pendingBefore = pending.length;
  openScopes += 1;
  try {
    return identityTransaction(work);
  } catch (error) {
    pending.length = pendingBefore;
    throw error;
  } finally {
    openScopes -= 1;
    if (openScopes === 0) publishPending();
  }
}

function publishPending(): void {
  const batch = pending.splice(0);
  if (batch.length === 0) return;
  const taskIds = [...new Set(batch.flatMap((change) => change.taskIds))];
  const affectedChatIds = [...new Set(batch.flatMap((change) => change.affectedChatIds))];
  changes.emit({ taskIds, ...(affectedChatIds.length > 0 && { affectedChatIds }) });
}
