import {
  type LocalProjectOrder,
  normalizeLocalProjectOrderSetting,
  normalizeSidebarTaskLayout,
  SIDEBAR_DEFAULT_PIN_SCOPE_ID as pinScope,
  type SidebarTaskLayout,
} from '#main/lib/data/sidebar/layout-documents.ts';
import { fromSidebarCronGroupTaskId, toSidebarCronGroupTaskId } from '#shared/sidebar/group-ids.ts';
import {
  fromSidebarPinnedProjectEntryId,
  fromSidebarPinnedTaskEntryId,
  toSidebarPinnedProjectEntryId,
  toSidebarPinnedTaskEntryId,
} from '#shared/sidebar/pinned-entries.ts';

/** What an identity receives of what the old orders name. */
export interface ClaimedEntries {
  chatIds: ReadonlySet<string>;
  taskIds: ReadonlySet<string>;
  /** The new ids of the projects. */
  projects: ReadonlyMap<unknown, string>;
}

/** Returns the identity's order and pins of tasks, followed by those of its claimed tasks. */
export function mergeTaskLayout(
  current: unknown,
  old: unknown,
  claimed: ClaimedEntries,
): SidebarTaskLayout {
  const added = remapTaskLayout(normalizeSidebarTaskLayout(old), claimed);
  if (current === undefined) return added;
  const own = normalizeSidebarTaskLayout(current);
  const [pins, addedPins] = [own, added].map(({ pinnedByScope }) => pinnedByScope[pinScope]);
  const projects = union(Object.keys(own.orders.projects), Object.keys(added.orders.projects));
  const mergePins = (list: 'pinnedTaskIds' | 'order' | 'entryOrder') =>
    union(pins?.[list], addedPins?.[list]);
  return {
    ...own,
    revision: own.revision + 1,
    orders: {
      recent: union(own.orders.recent, added.orders.recent),
      projects: Object.fromEntries(
        projects.map((id) => [id, union(own.orders.projects[id], added.orders.projects[id])]),
      ),
    },
    pinnedByScope:
      (pins ?? addedPins)
        ? {
            [pinScope]: {
              pinnedTaskIds: mergePins('pinnedTaskIds'),
              order: mergePins('order'),
              entryOrder: mergePins('entryOrder'),
            },
          }
        : {},
  };
}

/** Returns the identity's order and pins of projects, followed by those of its claimed projects. */
export function mergeProjectOrder(
  current: unknown,
  old: unknown,
  { projects }: Pick<ClaimedEntries, 'projects'>,
): LocalProjectOrder {
  // The earliest versions stored only a list.
  const document = Array.isArray(old) ? { schemaVersion: 1, projectIds: old } : old;
  const stored = normalizeLocalProjectOrderSetting(document);
  const own = normalizeLocalProjectOrderSetting(current);
  const remap = (ids: readonly string[]) => ids.flatMap((id) => projects.get(id) ?? []);
  return {
    ...own,
    revision: own.revision + 1,
    manualOrder: union(own.manualOrder, remap(stored.manualOrder)),
    pinnedProjectIds: union(own.pinnedProjectIds, remap(stored.pinnedProjectIds)),
  };
}

/** Leaves out what the identity does not receive. */
function remapTaskLayout(layout: SidebarTaskLayout, claimed: ClaimedEntries): SidebarTaskLayout {
  const { chatIds, taskIds, projects } = claimed;
  const toTask = (id: string): string[] => {
    const group = fromSidebarCronGroupTaskId(id);
    if (!group) return chatIds.has(id) ? [id] : [];
    const { cronTaskId, localProjectId } = group;
    const projectId = localProjectId === null ? null : projects.get(localProjectId);
    if (!taskIds.has(cronTaskId) || projectId === undefined) return [];
    return [toSidebarCronGroupTaskId(cronTaskId, projectId)];
  };
  const toEntry = (entryId: string): string[] => {
    const taskId = fromSidebarPinnedTaskEntryId(entryId);
    if (taskId !== undefined) return toTask(taskId).map(toSidebarPinnedTaskEntryId);
    const projectId = projects.get(fromSidebarPinnedProjectEntryId(entryId));
    return projectId === undefined ? [] : [toSidebarPinnedProjectEntryId(projectId)];
  };
  const orders = new Map<string, string[]>();
  for (const [id, order] of Object.entries(layout.orders.projects)) {
    const projectId = projects.get(id);
    if (projectId === undefined) continue;
    orders.set(projectId, union(orders.get(projectId), order.flatMap(toTask)));
  }
  const pins = layout.pinnedByScope[pinScope];
  return {
    ...layout,
    orders: {
      recent: layout.orders.recent.flatMap(toTask),
      projects: Object.fromEntries(orders),
    },
    pinnedByScope: pins
      ? {
          [pinScope]: {
            pinnedTaskIds: pins.pinnedTaskIds.flatMap(toTask),
            order: pins.order.flatMap(toTask),
            entryOrder: pins.entryOrder.flatMap(toEntry),
          },
        }
      : {},
  };
}

function union(...lists: (readonly string[] | undefined)[]): string[] {
  return [...new Set(lists.flatMap((list) => list ?? []))];
}
