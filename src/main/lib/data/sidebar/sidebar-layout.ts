import { isDeepStrictEqual } from 'node:util';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { fromSidebarAutomationGroupTaskId } from '#shared/sidebar/group-ids.ts';
import type { SidebarLayout } from '#shared/sidebar/sidebar-records.ts';
import type { SidebarSortChange } from '#shared/sidebar/sidebar-requests.ts';
import type { TaskSortMode } from '#shared/sidebar/task-order.ts';
import {
  listStoredPinScopes,
  normalizeLocalProjectOrderSetting,
  normalizeSidebarTaskLayout,
  SIDEBAR_DEFAULT_PIN_SCOPE_ID,
  type SidebarTaskLayout,
} from './layout-documents.ts';
import { getAllPinnedTaskIds, getPinnedEntryOrder, getPins, withPins } from './layout-orders.ts';
import { enqueueSidebarPinnedChange, withSidebarTaskLayoutTransaction } from './pinned-changes.ts';
import {
  readSidebarSetting,
  SidebarTaskLayoutError,
  writeSidebarSetting,
} from './sidebar-settings.ts';
import { listChatIdsOfRow } from './task-groups.ts';

const log = createCategoryLogger('Sidebar');
const identitiesWithLoggedCollapse = new Set<string>();

/** Reads the current identity's task layout. */
export function readLayout(fallbackMode?: TaskSortMode): SidebarTaskLayout {
  const stored = readSidebarSetting('sidebarTaskLayout');
  const layout = normalizeSidebarTaskLayout(stored, fallbackMode);
  logPinnedScopeCollapseOnce(stored, layout);
  return layout;
}

/** Combines the task layout and the project order into the record that pages draw the sidebar from. */
export function readSidebarLayout(): SidebarLayout {
  const layout = readLayout();
  const projects = normalizeLocalProjectOrderSetting(readSidebarSetting('sidebarProjectOrder'));
  return {
    revision: layout.revision,
    projectOrderRevision: projects.revision,
    sort: layout.preferences,
    pinnedTaskIds: getPins(layout).pinnedTaskIds,
    pinnedProjectIds: projects.pinnedProjectIds,
    orders: {
      pinned: getPinnedEntryOrder(layout),
      projects: projects.manualOrder,
      recent: layout.orders.recent,
      tasks: layout.orders.projects,
    },
  };
}

/** Stores `next` under the revision after that of `previous`, and announces the pins that changed. */
export function writeLayout(next: SidebarTaskLayout, previous = readLayout()): SidebarTaskLayout {
  const layout = { ...next, revision: previous.revision + 1 };
  writeSidebarSetting('sidebarTaskLayout', layout);
  const before = getAllPinnedTaskIds(previous);
  const after = getAllPinnedTaskIds(layout);
  const changed = [...after, ...before].filter((id) => before.has(id) !== after.has(id));
  const automationGroups = changed.filter((id) => fromSidebarAutomationGroupTaskId(id));
  enqueueSidebarPinnedChange(changed, automationGroups.flatMap(listChatIdsOfRow));
  return layout;
}

export function writeLayoutIfChanged(
  next: SidebarTaskLayout,
  previous: SidebarTaskLayout,
): SidebarTaskLayout {
  return isDeepStrictEqual(next, previous) ? previous : writeLayout(next, previous);
}

/** Returns the layout. Throws `SIDEBAR_LAYOUT_CHANGED` if the caller saw another revision. */
export function assertSidebarTaskLayoutRevisionInTransaction(
  expectedRevision: number,
): SidebarTaskLayout {
  const layout = readLayout();
  if (layout.revision === expectedRevision) return layout;
  throw new SidebarTaskLayoutError('SIDEBAR_LAYOUT_CHANGED');
}

export function setSidebarTaskSortPreferences({
  preferences,
  expectedRevision,
}: SidebarSortChange): {
  layout: SidebarTaskLayout;
  changed: boolean;
} {
  return withSidebarTaskLayoutTransaction(() => {
    const previous = assertSidebarTaskLayoutRevisionInTransaction(expectedRevision);
    const layout = writeLayoutIfChanged({ ...previous, preferences }, previous);
    return { layout, changed: layout !== previous };
  });
}

/**
 * Initialises the pins from what a page kept in its own storage. That storage belongs to no identity, so anything
 * but the defaults is refused with `IDENTITY_ACCESS_DENIED`.
 */
export function importLegacySidebarTaskLayout(legacy: {
  pinnedTaskIds: readonly string[];
  legacySortMode: TaskSortMode;
}): { layout: SidebarTaskLayout; imported: boolean } {
  if (legacy.pinnedTaskIds.length > 0 || legacy.legacySortMode !== 'recency') {
    throw new LocalIdentityError('IDENTITY_ACCESS_DENIED');
  }
  return withSidebarTaskLayoutTransaction(() => {
    const previous = readLayout(legacy.legacySortMode);
    const layout = writeLayoutIfChanged(withPins(previous, {}), previous);
    return { layout, imported: layout !== previous };
  });
}

function logPinnedScopeCollapseOnce(stored: unknown, layout: SidebarTaskLayout): void {
  const scopes = listStoredPinScopes(stored);
  if (scopes.every((scope) => scope === SIDEBAR_DEFAULT_PIN_SCOPE_ID)) return;
  const { identityKey } = requireChatIdentityScope();
  if (identitiesWithLoggedCollapse.has(identityKey)) return;
  identitiesWithLoggedCollapse.add(identityKey);
  log.info('Sidebar pinned scopes collapsed into the global bucket', {
    storedScopeCount: scopes.length,
    pinnedTaskCount: getPins(layout).pinnedTaskIds.length,
  });
}
