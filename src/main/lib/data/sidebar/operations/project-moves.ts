import { toSidebarPinnedProjectEntryId } from '#shared/sidebar/pinned-entries.ts';
import type { ProjectMove } from '#shared/sidebar/sidebar-requests.ts';
import {
  type DropPosition,
  materializeSidebarTaskOrder,
  mergeDormantSlots,
} from '#shared/sidebar/task-order.ts';
import { getCurrentSessionNamespace } from '../../chats/core/session-namespace.ts';
import { LocalProjectError } from '../../projects/local-project-error.ts';
import {
  readProjectOrder,
  withProjectPin,
  writeProjectOrder,
} from '../../projects/project-order.ts';
import {
  listVisibleLocalProjectRecords,
  requireLocalProject,
} from '../../projects/project-records.ts';
import type { LocalProjectOrder, SidebarTaskLayout } from '../layout-documents.ts';
import { placePinnedEntry } from './layout-moves.ts';
import { syncSidebarProjectPinInTransaction } from '../layout-upkeep.ts';
import { withSidebarTaskLayoutTransaction } from '../pinned-changes.ts';
import { writeLayoutIfChanged } from '../sidebar-layout.ts';

type Move = Omit<ProjectMove, 'expectedRevision'>;

interface SidebarDocuments {
  order: LocalProjectOrder;
  layout: SidebarTaskLayout;
}

/** Pins or unpins a project. The order is not written if the project already has that state. */
export function setProjectPin(pin: { projectId: string; pinned: boolean }): SidebarDocuments {
  const { projectId, pinned } = pin;
  return withSidebarTaskLayoutTransaction(() => {
    requireLocalProject(projectId);
    const order = readProjectOrder();
    const layout = syncSidebarProjectPinInTransaction(pin);
    if (order.pinnedProjectIds.includes(projectId) === pinned) return { order, layout };
    return { order: writeProjectOrder(withProjectPin(order, projectId, pinned)), layout };
  });
}

/** Moves a project within or between the Pinned and Projects sections. `reorderOnly` forbids the latter. */
export function moveProjectToSectionInTransaction(
  { projectId, section, position }: Move,
  reorderOnly = false,
): Move & SidebarDocuments {
  const pinned = section === 'pinned';
  if (reorderOnly && readProjectOrder().pinnedProjectIds.includes(projectId) !== pinned) {
    throw targetUnavailable();
  }
  let { order, layout } = setProjectPin({ projectId, pinned });
  if (position && pinned) {
    const drop = { id: toSidebarPinnedProjectEntryId(projectId), position, isNew: false };
    layout = writeLayoutIfChanged(placePinnedEntry(layout, drop), layout);
  } else if (position && layout.preferences.projects === 'manual') {
    order = placeProject(order, projectId, position);
  }
  return { projectId, section, position, order, layout };
}

/** Returns the list with the project at the target. Throws `PROJECT_CHANGED` if the anchor is not in the list. */
function moveProjectId(ids: readonly string[], projectId: string, target: DropPosition): string[] {
  const others = ids.filter((id) => id !== projectId);
  if (!('anchorId' in target)) {
    return target.edge === 'start' ? [projectId, ...others] : [...others, projectId];
  }
  const anchor = others.indexOf(target.anchorId);
  if (anchor === -1) throw targetUnavailable();
  return others.toSpliced(target.edge === 'before' ? anchor : anchor + 1, 0, projectId);
}

function placeProject(
  order: LocalProjectOrder,
  projectId: string,
  position: DropPosition,
): LocalProjectOrder {
  const projects = listVisibleLocalProjectRecords(getCurrentSessionNamespace()).filter(
    ({ id }) => !order.pinnedProjectIds.includes(id),
  );
  const shown = materializeSidebarTaskOrder(projects, 'manual', order.manualOrder).map(
    ({ id }) => id,
  );
  const moved = moveProjectId(shown, projectId, position);
  if (moved.indexOf(projectId) === shown.indexOf(projectId)) return order;
  // Pinned projects and those of other namespaces keep their positions.
  const manualOrder = mergeDormantSlots(order.manualOrder, moved, new Set(shown));
  return writeProjectOrder({ ...order, manualOrder });
}

function targetUnavailable(): LocalProjectError {
  return new LocalProjectError('PROJECT_CHANGED', 'Project order target is no longer available');
}
