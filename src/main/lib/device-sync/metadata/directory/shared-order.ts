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
import {
  isSidebarSettingWritable,
  readSidebarSetting,
} from '#main/lib/data/sidebar/sidebar-settings.ts';
import {
  METADATA_PATH,
  type SidebarPreferences,
  sidebarPreferencesSchema,
} from '#shared/device-sync/metadata-api.ts';
import {
  isRemoteProjectId,
  SIDEBAR_ORDER_PATH,
  type SidebarOrder,
  type StoredSidebarOrder,
  storedSidebarOrderSchema,
} from '#shared/device-sync/sidebar-order.ts';
import {
  fromSidebarPinnedProjectEntryId,
  toSidebarPinnedProjectEntryId,
} from '#shared/sidebar/pinned-entries.ts';
import { toPublicProjectId } from '../../mobile-remote/project-ids.ts';
import type { MetadataClient } from '../metadata-client.ts';
import { metadataSidebarOrder } from '../schema.ts';
import { mergeOrders } from './merge-orders.ts';

interface SyncOptions {
  client: Pick<MetadataClient, 'call'>;
  scopeKey: string;
}

const tasksPrefix = 'tasks:';
const sidebarSections = ['pinned', 'projects', 'recent'] as const;
/** Other computers may change the order at the same time. */
const maxAttempts = 5;

/**
 * Brings the manual order of this computer's sidebar and the shared one together, and returns the revision on which they
 * agree. Sends nothing if neither has changed. `latestRevision` is that of the shared one, if it is known.
 */
export async function syncSidebarOrder(
  { client, scopeKey }: SyncOptions,
  latestRevision?: number,
): Promise<number | undefined> {
  // A format that cannot be read looks like an empty list, which would delete the order everywhere.
  if (!(['sidebarTaskLayout', 'sidebarProjectOrder'] as const).every(isSidebarSettingWritable))
    return undefined;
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

/**
 * Brings the sort modes of this computer's sidebar and the shared ones together. Sends nothing if `isCurrent` says that the
 * others have not changed them, and neither has this computer.
 */
export async function syncSidebarSort(
  { client, scopeKey }: SyncOptions,
  isCurrent: boolean,
): Promise<void> {
  if (!isSidebarSettingWritable('sidebarTaskLayout')) return;
  const agreed = readAgreed(scopeKey)?.sort ?? {};
  const { preferences: local } = readLayout();
  if (isCurrent && isDeepStrictEqual(local, agreed)) return;
  const path = METADATA_PATH.preferences;
  let shared = await client.call({ method: 'GET', path }, sidebarPreferencesSchema);
  const changed = sidebarSections.filter((section) =>
    agreed[section]
      ? local[section] !== agreed[section]
      : !shared[section] && local[section] !== 'recency',
  );
  if (changed.length > 0) {
    const json = Object.fromEntries(changed.map((section) => [section, local[section]]));
    if (json.projects) json.project_sessions = json.projects;
    shared = await client.call({ method: 'PATCH', path, json }, sidebarPreferencesSchema);
  }
  withSidebarTaskLayoutTransaction(() => {
    const layout = readLayout();
    // The user has chosen another mode meanwhile, which starts the next comparison.
    if (!isDeepStrictEqual(layout.preferences, local)) return;
    const { pinned = local.pinned, projects = local.projects, recent = local.recent } = shared;
    const sort = { pinned: pinned === 'manual' ? pinned : 'recency', projects, recent } as const;
    writeLayoutIfChanged({ ...layout, preferences: sort }, layout);
    writeAgreed(scopeKey, { sort });
  });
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
    writeAgreed(scopeKey, { revision, order });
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

interface Agreed extends StoredSidebarOrder {
  sort: SidebarPreferences;
}

function readAgreed(scopeKey: string): Agreed | undefined {
  const row = getDatabase()
    .select()
    .from(metadataSidebarOrder)
    .where(eq(metadataSidebarOrder.scopeKey, scopeKey))
    .get();
  return row && { revision: row.revision, ...row.agreedOrder };
}

function writeAgreed(scopeKey: string, change: Partial<Agreed>): void {
  const known = { revision: 0, order: {}, sort: {}, ...readAgreed(scopeKey) };
  const { revision, ...agreedOrder } = { ...known, ...change };
  const row = { revision, agreedOrder };
  getDatabase()
    .insert(metadataSidebarOrder)
    .values({ scopeKey, ...row })
    .onConflictDoUpdate({ target: metadataSidebarOrder.scopeKey, set: row })
    .run();
}

function toSharedId(projectId: string): string {
  return isRemoteProjectId(projectId) ? projectId : toPublicProjectId(projectId);
}

function mapPinnedProject(entryId: string, map: (projectId: string) => string): string {
  const projectId = fromSidebarPinnedProjectEntryId(entryId);
  return projectId === undefined ? entryId : toSidebarPinnedProjectEntryId(map(projectId));
}
