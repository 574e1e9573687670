import { projectColors, projectIcons } from '#shared/sidebar/project-records.ts';
import type { SidebarProject } from '#shared/sidebar/sidebar-records.ts';
import { getCurrentSessionNamespace } from '../chats/core/session-namespace.ts';
import { getDatabase } from '../db/database.ts';
import { getMetadataWrite } from '../db/metadata-write.ts';
import { identityTransaction } from '../ownership.ts';
import type { LocalProjectOrder } from '../sidebar/layout-documents.ts';
import { removeProjectFromLayout } from '../sidebar/layout-upkeep.ts';
import { notifySidebarChanged } from '../sidebar/sidebar-changes.ts';
import { readLayout } from '../sidebar/sidebar-layout.ts';
import { isSidebarSettingWritable } from '../sidebar/sidebar-settings.ts';
import { LocalProjectError } from './local-project-error.ts';
import { getProjectChatArchiveImpact } from './membership-queries.ts';
import { normalizeRootPaths } from './project-folders.ts';
import { readProjectOrder, withProjectPin, writeProjectOrder } from './project-order.ts';
import {
  listVisibleLocalProjectRecords,
  requireLocalProject,
  tombstoneLocalProjectRecord,
  toSidebarProject,
  updateLocalProjectRecord,
} from './project-records.ts';
import { localProjects } from './schema.ts';
import {
  archiveActiveProjectTasks,
  detachAllChatProjectMemberships,
  detachScheduledTasksFromLocalProject,
} from './task-memberships.ts';

type ProjectFields = Pick<SidebarProject, 'name' | 'icon' | 'iconColor' | 'rootPaths'>;

/** Lists the projects of the current identity and namespace, newest first, with their manual order and pins. */
export function listLocalProjects(): {
  items: SidebarProject[];
  order: LocalProjectOrder;
  legacySidebarMigrationCompleted: boolean;
  legacySidebarGroupMappings: { legacyGroupId: string; projectId: string }[];
} {
  const records = listVisibleLocalProjectRecords(getCurrentSessionNamespace());
  return {
    items: records.map(toSidebarProject),
    order: readProjectOrder(records),
    // The old groups belong to no identity, so an identity never has any left to migrate.
    legacySidebarMigrationCompleted: true,
    legacySidebarGroupMappings: [],
  };
}

/** Creates a project. It goes first if the Projects section is sorted manually. */
export function createLocalProject(input: ProjectFields): {
  project: SidebarProject;
  order: LocalProjectOrder;
} {
  const fields = normalizeProjectFields(input);
  return identityTransaction(({ identityKey }) => {
    const owner = { identityKey, sessionNamespace: getCurrentSessionNamespace() };
    const now = new Date();
    const row = { ...fields, ...owner, rootPaths: JSON.stringify(fields.rootPaths) };
    const insert = getDatabase()
      .insert(localProjects)
      .values({ ...row, createdAt: now, updatedAt: now });
    const { id } = getMetadataWrite(getDatabase(), 'localProjects', insert.returning())!;
    notifySidebarChanged('projects');
    const order = readProjectOrder();
    if (readLayout().preferences.projects === 'manual') order.manualOrder.unshift(id);
    return { project: requireLocalProject(id), order: writeOrderIfPossible(order, now) };
  });
}

/** Throws `PROJECT_CHANGED` if the project was updated since the caller read it. */
export function updateLocalProject(
  edit: ProjectFields & { id: string; expectedUpdatedAt: Date },
): SidebarProject {
  const { id, expectedUpdatedAt } = edit;
  const fields = normalizeProjectFields(edit);
  return identityTransaction(() => {
    const updatedAt = nextUpdateTime(requireLocalProject(id));
    const record = updateLocalProjectRecord({ ...fields, id, updatedAt, expectedUpdatedAt });
    if (!record) throw new LocalProjectError('PROJECT_CHANGED');
    return toSidebarProject(record);
  });
}

/** Deletes a project. Its tasks and scheduled tasks remain, without a project. */
export function deleteLocalProject(id: string): void {
  identityTransaction(() => {
    const project = requireLocalProject(id);
    const updatedAt = nextUpdateTime(project);
    tombstoneLocalProjectRecord({ id, deletedAt: new Date(), updatedAt });
    detachAllChatProjectMemberships(id);
    detachScheduledTasksFromLocalProject(project);
    removeProjectFromLayout(id);
    // The order is read without deleted projects, so writing it back removes this one.
    writeOrderIfPossible(readProjectOrder(), updatedAt);
  });
}

/** Pins or unpins a project. Throws `ORDER_REVISION_CONFLICT`, with the latest order, if the caller's is stale. */
export function setLocalProjectPinned(pin: {
  id: string;
  pinned: boolean;
  expectedRevision: number;
}): { order: LocalProjectOrder } {
  return identityTransaction(() => {
    requireLocalProject(pin.id);
    const order = readProjectOrder();
    if (order.revision !== pin.expectedRevision) {
      const message = 'Project order changed before it could be updated';
      const details = { latestOrder: JSON.stringify(order) };
      throw new LocalProjectError('ORDER_REVISION_CONFLICT', message, details);
    }
    return { order: writeProjectOrder(withProjectPin(order, pin.id, pin.pinned)) };
  });
}

/** Counts the tasks that `archiveLocalProjectChats` would archive, and all tasks of the project. */
export function getLocalProjectArchiveActionImpact(
  id: string,
): ReturnType<typeof getProjectChatArchiveImpact> {
  requireLocalProject(id);
  return getProjectChatArchiveImpact(id);
}

export function archiveLocalProjectChats(id: string): { archivedChatIds: string[]; count: number } {
  return identityTransaction(() => {
    requireLocalProject(id);
    const archivedChatIds = archiveActiveProjectTasks({
      localProjectId: id,
      archivedAt: new Date(),
    });
    return { archivedChatIds, count: archivedChatIds.length };
  });
}

function normalizeProjectFields({
  name,
  icon,
  iconColor,
  rootPaths,
}: ProjectFields): ProjectFields {
  if (name.trim() === '') throw new LocalProjectError('PROJECT_NAME_REQUIRED');
  const isKnownIcon = projectIcons.some((known) => known === icon);
  const isKnownColor = projectColors.some((known) => known === iconColor);
  if (!isKnownIcon || !isKnownColor) throw new LocalProjectError('PROJECT_ICON_INVALID');
  return { name: name.trim(), icon, iconColor, rootPaths: normalizeRootPaths(rootPaths) };
}

/** An order that a newer version wrote must not prevent creating or deleting a project. */
function writeOrderIfPossible(order: LocalProjectOrder, updatedAt: Date): LocalProjectOrder {
  const isWritable = isSidebarSettingWritable('sidebarProjectOrder');
  return isWritable ? writeProjectOrder(order, updatedAt) : order;
}

/** `updatedAt` serves as the project's version and is stored in seconds, so it must advance by at least one. */
function nextUpdateTime({ updatedAt }: SidebarProject): Date {
  return new Date(Math.max(Date.now(), +updatedAt + 1000));
}
