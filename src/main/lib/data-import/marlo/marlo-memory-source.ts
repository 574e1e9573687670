import path from 'node:path';
import type {
  WorkspaceMemorySource,
  WorkspaceMemoryFolder,
} from '#main/lib/memory/import/workspace-memory-import.ts';
import { openDatabaseSnapshot } from '../foreign-data/database-snapshot.ts';
import { userDirectories } from '../sources/source-paths.ts';
import { resolveDirectoryReferences } from './directories.ts';
import { listProjects, type MarloProject } from './sessions.ts';
import { findMarloSourceContext, isMarloInstalled } from './source-context.ts';

/** Lists the folders in which Marlo's agent remembers things: the one that all sessions share, and those of projects. */
export async function findMarloMemorySource(
  directories = userDirectories(),
  platform: NodeJS.Platform = process.platform,
): Promise<WorkspaceMemorySource | null> {
  if (!(await isMarloInstalled(directories, platform))) return null;
  const context = await findMarloSourceContext(directories);
  if (!context) return null;
  const { sourceInstance, workspaceRoot, agentDatabasePath } = context;
  const projects = await readProjects(agentDatabasePath);
  const shared = projects.find(({ isDefault }) => isDefault);
  const roots = new Map<string, WorkspaceMemoryFolder>();
  const addRoot = (root: string, name: string, isDefault: boolean): void => {
    if (!roots.has(root)) roots.set(root, { root, name, isDefault });
  };
  addRoot(workspaceRoot, shared?.name || path.basename(workspaceRoot), true);
  for (const { root, name } of projects) {
    const [directory] = await resolveDirectoryReferences(workspaceRoot, root);
    if (directory) addRoot(directory.sourcePath, name || path.basename(root), false);
  }
  return { sourceInstance, roots: [...roots.values()] };
}

/** Returns none if the database cannot be read. The shared folder is then offered all the same. */
async function readProjects(databasePath: string): Promise<MarloProject[]> {
  try {
    await using snapshot = await openDatabaseSnapshot(databasePath);
    return listProjects(snapshot.database).filter(({ isActive }) => isActive);
  } catch {
    return [];
  }
}
