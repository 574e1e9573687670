import { isRemoteProjectId } from '#shared/device-sync/sidebar-order.ts';
import {
  type LocalProjectOrder,
  normalizeLocalProjectOrderSetting,
} from '../sidebar/layout-documents.ts';
import { readSidebarSetting, writeSidebarSetting } from '../sidebar/sidebar-settings.ts';
import { listVisibleLocalProjectRecords } from './project-records.ts';

/**
 * Reads the project order, restricted to the given projects. One document serves all namespaces, so a caller that
 * writes it back must keep the default.
 */
export function readProjectOrder(
  projects: readonly { id: string }[] = listVisibleLocalProjectRecords(),
): LocalProjectOrder {
  const order = normalizeLocalProjectOrderSetting(readSidebarSetting('sidebarProjectOrder'));
  const visible = new Set(projects.map(({ id }) => id));
  return {
    ...order,
    manualOrder: order.manualOrder.filter((id) => visible.has(id) || isRemoteProjectId(id)),
    pinnedProjectIds: order.pinnedProjectIds.filter((id) => visible.has(id)),
  };
}

/** Stores the order under the next revision. */
export function writeProjectOrder(order: LocalProjectOrder, updatedAt?: Date): LocalProjectOrder {
  const next = { ...order, revision: order.revision + 1 };
  writeSidebarSetting('sidebarProjectOrder', next, updatedAt);
  return next;
}

/** Lists the pinned projects that still exist, in the order in which they were pinned. */
export function listPinnedLocalProjectIdsInTransaction(): string[] {
  return readProjectOrder().pinnedProjectIds;
}

export function withProjectPin(
  order: LocalProjectOrder,
  projectId: string,
  pinned: boolean,
): LocalProjectOrder {
  const pinnedIds = new Set(order.pinnedProjectIds);
  if (pinned) pinnedIds.add(projectId);
  else pinnedIds.delete(projectId);
  return { ...order, pinnedProjectIds: [...pinnedIds] };
}
