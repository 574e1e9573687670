import {
  MAX_PROJECT_ROOT_PATHS,
  projectColors,
  projectIcons,
} from '#shared/sidebar/project-records.ts';
import { writeTransaction } from '../db/database.ts';
import { createLocalProject, listLocalProjects } from '../projects/local-projects.ts';
import type { DataImportEntry, DataImportRecordRepository } from './import-records.ts';

/** A named group of tasks in a source. */
export interface ImportedProject {
  /** Tells it from others of the same name. Missing if the source knows its groups by their names. */
  sourceId?: string;
  name: string;
  icon?: string;
  iconColor?: string;
  rootPaths?: readonly string[];
}

/** Returns the user's project of that name, which is created if there is none. */
export function findOrCreateImportedProject(name: string): string {
  // Projects are stored without surrounding white space.
  const known = listLocalProjects().items.find((project) => project.name === name.trim());
  return known?.id ?? createProject({ name });
}

/** Returns what a project of the source has become here, which is created with the first of its tasks. */
export function bringProject(
  { sourceId, ...project }: ImportedProject,
  records: DataImportRecordRepository,
  sourceInstance: string,
): string {
  if (sourceId === undefined) return findOrCreateImportedProject(project.name);
  const entry: DataImportEntry = {
    sourceInstance,
    capability: 'tasks',
    entityType: 'project',
    sourceId,
  };
  return writeTransaction(() => {
    const record = records.get(entry);
    const isHere = listLocalProjects().items.some(({ id }) => id === record?.targetId);
    if (record && isHere) return record.targetId;
    const id = createProject(project);
    // The user has deleted the earlier one.
    if (record) records.remove(entry);
    records.plan(entry, id);
    records.commit(entry);
    return id;
  });
}

function createProject({ name, icon, iconColor, rootPaths = [] }: ImportedProject): string {
  const { project } = createLocalProject({
    name,
    icon: projectIcons.find((known) => known === icon) ?? 'folder',
    iconColor: projectColors.find((known) => known === iconColor) ?? 'gray',
    rootPaths: rootPaths.slice(0, MAX_PROJECT_ROOT_PATHS),
  });
  return project.id;
}
