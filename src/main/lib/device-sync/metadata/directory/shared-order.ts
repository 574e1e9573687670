import { isDeepStrictEqual } from 'node:util';
import { eq } from 'drizzle-orm';
import { ServiceError } from '#main/auth/api/service-client.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { listLocalProjects } from '#main/lib/data/projects/local-projects.ts';
import { writeProjectOrder } from '#main/lib/data/projects/project-order.ts';
import { normalizeLocalProjectOrderSetting } from '#main/lib/data/sidebar/layout-documents.ts';
import { getPinnedEntryOrder, withPinnedEntryOrder } from '#main/lib/data/sidebar/layout-orders.ts';
import { withSidebarTaskLayoutTransaction } from '#main/lib/data/sidebar/pinned-changes.ts';
import { readLayout, writeLayoutIfChanged } from '#main/lib/data/sidebar/sidebar-layout.ts';
import { readSidebarSetting } from '#main/lib/data/sidebar/sidebar-settings.ts';
import {
  SIDEBAR_ORDER_PATH,
  type SidebarOrder,
  type StoredSidebarOrder,
  storedSidebarOrderSchema,
} from '#shared/device-sync/sidebar-order.ts';
import {
  fromSidebarPinnedProjectEntryId,
  toSidebarPinnedProjectEntryId,
} from '#shared/sidebar/pinned-entries.ts';
import { mergeDormantSlots } from '#shared/sidebar/task-order.ts';
import { toPublicProjectId } from '../../mobile-remote/project-ids.ts';
import type { MetadataClient } from '../metadata-client.ts';
import { metadataSidebarOrder } from '../schema.ts';

const tasksPrefix = 'tasks:';
/** Other computers may change the order at the same time. */
const maxAttempts = 5;

/**
 * Brings the manual order of this computer's sidebar and the shared one together, and returns the revision on which they
 * agree. Sends nothing if neither has changed. `latestRevision` is that of the shared one, if it is known.
 */
export async function syncSidebarOrder(
  { client, scopeKey }: { client: Pick<MetadataClient, 'call'>; scopeKey: string },
  latestRevision?: number,
): Promise<number | undefined> {
  for (let attempt = 0; attempt < maxAttempts; attempt++) {
    const agreed = readAgreed(scopeKey);
    const local = readLocalOrder();
    const isUnchanged = isDeepStrictEqual(local, agreed?.order);
    if (isUnchanged && agreed?.revision === latestRevision) return latestRevision;
    const path = SIDEBAR_ORDER_PATH;
    let shared = await client.call({ method: 'GET', path }, storedSidebarOrderSchema);
    const order = mergeOrders(agreed?.order ?? {}, local, shared.order);
    if (!isDeepStrictEqual(order, shared.order)) {
      const json = { revision: shared.revision, order };
      try {
        shared = await client.call({ method: 'PUT', path, json }, storedSidebarOrderSchema);
      } catch (error) {
        if (error instanceof ServiceError && error.failure.status === 409) continue;
        throw error;
      }
    }
    if (takeOver(scopeKey, local, shared)) return shared.revision;
  }
  return undefined;
}

/** A list that only one side has changed since the last agreement is taken from that side. */
export function mergeOrders(
  agreed: SidebarOrder,
  local: SidebarOrder,
  shared: SidebarOrder,
): SidebarOrder {
  const merged: SidebarOrder = {};
  for (const key of new Set([...Object.keys(shared), ...Object.keys(local)])) {
    const [before = [], ours = [], theirs = []] = [agreed[key], local[key], shared[key]];
    const list = isDeepStrictEqual(ours, before)
      ? theirs
      : isDeepStrictEqual(theirs, before)
        ? ours
        : mergeDormantSlots(theirs, ours, new Set(ours));
    if (list.length > 0) merged[key] = list;
  }
  return merged;
}

/** Returns the manual order with the ids that all computers know. Empty lists are left out. */
function readLocalOrder(): SidebarOrder {
  const layout = readLayout();
  const lists: SidebarOrder = {
    pinned: getPinnedEntryOrder(layout).map((id) => mapPinnedProject(id, toSharedId)),
    recent: layout.orders.recent,
    projects: readProjectOrder().manualOrder.map(toSharedId),
  };
  for (const [id, tasks] of Object.entries(layout.orders.projects))
    lists[tasksPrefix + toSharedId(id)] = tasks;
  return Object.fromEntries(Object.entries(lists).filter(([, list]) => list.length > 0));
}

/** Stores what was agreed on. Returns false if the user has moved something meanwhile. */
function takeOver(scopeKey: string, expected: SidebarOrder, shared: StoredSidebarOrder): boolean {
  return withSidebarTaskLayoutTransaction(() => {
    if (!isDeepStrictEqual(readLocalOrder(), expected)) return false;
    const { revision, order } = shared;
    if (!isDeepStrictEqual(order, expected)) writeLocalOrder(order);
    const row = { revision, agreedOrder: order };
    getDatabase()
      .insert(metadataSidebarOrder)
      .values({ scopeKey, ...row })
      .onConflictDoUpdate({ target: metadataSidebarOrder.scopeKey, set: row })
      .run();
    return true;
  });
}

function writeLocalOrder(order: SidebarOrder): void {
  const layout = readLayout();
  const projects = readProjectOrder();
  const ownIds = [
    ...listLocalProjects().items.map(({ id }) => id),
    // The projects of other app modes are in the same lists.
    ...projects.manualOrder,
    ...Object.keys(layout.orders.projects),
    ...getPinnedEntryOrder(layout).flatMap((id) => fromSidebarPinnedProjectEntryId(id) ?? []),
  ];
  const own = new Map(ownIds.map((id) => [toSharedId(id), id]));
  const toLocalId = (id: string): string => own.get(id) ?? id;
  const { pinned = [], recent = [], projects: manualOrder = [], ...others } = order;
  const tasks = Object.entries(others).flatMap(([key, list]) =>
    key.startsWith(tasksPrefix) ? [[toLocalId(key.slice(tasksPrefix.length)), list] as const] : [],
  );
  const next = { ...layout, orders: { recent, projects: Object.fromEntries(tasks) } };
  const entries = pinned.map((id) => mapPinnedProject(id, toLocalId));
  const arePinsSame = isDeepStrictEqual(entries, getPinnedEntryOrder(layout));
  writeLayoutIfChanged(arePinsSame ? next : withPinnedEntryOrder(next, entries), layout);
  const localOrder = manualOrder.map(toLocalId);
  if (!isDeepStrictEqual(localOrder, projects.manualOrder))
    writeProjectOrder({ ...projects, manualOrder: localOrder });
}

function readProjectOrder() {
  return normalizeLocalProjectOrderSetting(readSidebarSetting('sidebarProjectOrder'));
}

function readAgreed(scopeKey: string): StoredSidebarOrder | undefined {
  const row = getDatabase()
    .select()
    .from(metadataSidebarOrder)
    .where(eq(metadataSidebarOrder.scopeKey, scopeKey))
    .get();
  return row && { revision: row.revision, order: row.agreedOrder };
}

function toSharedId(projectId: string): string {
  return projectId.startsWith('prj_') ? projectId : toPublicProjectId(projectId);
}

function mapPinnedProject(entryId: string, map: (projectId: string) => string): string {
  const projectId = fromSidebarPinnedProjectEntryId(entryId);
  return projectId === undefined ? entryId : toSidebarPinnedProjectEntryId(map(projectId));
}
