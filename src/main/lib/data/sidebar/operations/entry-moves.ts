import type { EntryMove } from '#shared/sidebar/sidebar-requests.ts';
import { moveSidebarTaskOrder } from '#shared/sidebar/task-order.ts';
import { readProjectOrder, writeProjectOrder } from '../../projects/project-order.ts';
import {
  getMembershipOrder,
  getPinnedEntryOrder,
  withMembershipOrder,
  withPinnedEntryOrder,
} from '../layout-orders.ts';
import {
  assertSidebarTaskLayoutRevisionInTransaction,
  writeLayoutIfChanged,
} from '../sidebar-layout.ts';

/** Places an entry among those that the page shows. The others keep their places. */
export function moveEntryInTransaction(request: EntryMove): void {
  const { list, entryId: taskId, shownIds, position: target, expectedRevision } = request;
  const layout = assertSidebarTaskLayoutRevisionInTransaction(expectedRevision);
  const createdAt = new Date(0);
  // The page has sorted them, so their activity follows from their places.
  const items = shownIds.map((id, index) => ({
    id,
    name: null,
    createdAt,
    activityAt: new Date(-index),
  }));
  const place = (persistedOrder: readonly string[]): string[] =>
    moveSidebarTaskOrder({ items, mode: 'manual', persistedOrder, taskId, target }).persistedOrder;
  if (list.type === 'projects') {
    const order = readProjectOrder();
    writeProjectOrder({ ...order, manualOrder: place(order.manualOrder) });
  } else if (list.type === 'pinned') {
    const order = place(getPinnedEntryOrder(layout));
    writeLayoutIfChanged(withPinnedEntryOrder(layout, order), layout);
  } else {
    const projectId = list.type === 'project' ? list.projectId : null;
    const order = place(getMembershipOrder(layout, projectId));
    const orders = withMembershipOrder(layout, projectId, order);
    writeLayoutIfChanged({ ...layout, orders }, layout);
  }
}
