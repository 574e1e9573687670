import {
  fromSidebarPinnedTaskEntryId,
  toSidebarPinnedTaskEntryId,
} from '#shared/sidebar/pinned-entries.ts';
import type { TaskSortMode } from '#shared/sidebar/task-order.ts';
import {
  type PinBucket,
  SIDEBAR_DEFAULT_PIN_SCOPE_ID,
  type SidebarTaskLayout as Layout,
} from './layout-documents.ts';

// Pure functions over the task layout. A membership is a project's id, or null for the Recent section.

export function getMembershipSortMode(layout: Layout, localProjectId: string | null): TaskSortMode {
  return localProjectId === null ? layout.preferences.recent : layout.preferences.projects;
}

export function getMembershipOrder({ orders }: Layout, localProjectId: string | null): string[] {
  return localProjectId === null ? orders.recent : (orders.projects[localProjectId] ?? []);
}

/** Returns the layout's `orders` with the list of one membership replaced. */
export function withMembershipOrder(
  { orders }: Layout,
  localProjectId: string | null,
  order: string[],
): Layout['orders'] {
  if (localProjectId === null) return { ...orders, recent: order };
  return { ...orders, projects: { ...orders.projects, [localProjectId]: order } };
}

export function prependSidebarTaskOrderId(order: readonly string[], id: string): string[] {
  return [id, ...removeSidebarTaskOrderId(order, id)];
}

export function removeSidebarTaskOrderId(order: readonly string[], id: string): string[] {
  return order.filter((other) => other !== id);
}

export function getAllPinnedTaskIds(layout: Layout): Set<string> {
  return new Set(getPins(layout).pinnedTaskIds);
}

export function getPins({ pinnedByScope }: Layout): PinBucket {
  const empty = { pinnedTaskIds: [], order: [], entryOrder: [] };
  return pinnedByScope[SIDEBAR_DEFAULT_PIN_SCOPE_ID] ?? empty;
}

export function withPins(layout: Layout, pins: Partial<PinBucket>): Layout {
  const bucket = { ...getPins(layout), ...pins };
  return { ...layout, pinnedByScope: { [SIDEBAR_DEFAULT_PIN_SCOPE_ID]: bucket } };
}

/** Returns the manual order of the Pinned section. Older versions stored only the order of its tasks. */
export function getPinnedEntryOrder(layout: Layout): string[] {
  const { entryOrder, order } = getPins(layout);
  return [...new Set([...entryOrder, ...order.map(toSidebarPinnedTaskEntryId)])];
}

export function withPinnedEntryOrder(layout: Layout, entryOrder: string[]): Layout {
  const order = entryOrder.flatMap((entryId) => fromSidebarPinnedTaskEntryId(entryId) ?? []);
  return withPins(layout, { entryOrder, order });
}

export function withoutPinnedTask(layout: Layout, orderId: string): Layout {
  const pins = layout.pinnedByScope[SIDEBAR_DEFAULT_PIN_SCOPE_ID];
  if (!pins) return layout;
  return withPins(layout, {
    pinnedTaskIds: removeSidebarTaskOrderId(pins.pinnedTaskIds, orderId),
    order: removeSidebarTaskOrderId(pins.order, orderId),
    entryOrder: removeSidebarTaskOrderId(pins.entryOrder, toSidebarPinnedTaskEntryId(orderId)),
  });
}

/** Removes the id from the pins and from every manual order. */
export function withoutTask(layout: Layout, orderId: string): Layout {
  const recent = removeSidebarTaskOrderId(layout.orders.recent, orderId);
  const projects = Object.entries(layout.orders.projects).map(
    ([projectId, order]) => [projectId, removeSidebarTaskOrderId(order, orderId)] as const,
  );
  const orders = { recent, projects: Object.fromEntries(projects) };
  return { ...withoutPinnedTask(layout, orderId), orders };
}
