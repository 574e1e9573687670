import { realpathSync } from 'node:fs';
import path from 'node:path';
import type Database from 'better-sqlite3';
import { isPathInside } from '#platform/system/path-inside.ts';
import { isInsideDirectory, resolvePhysicalDirectory } from '../foreign-data/files.ts';
import { readProjectedRows, readText } from '../foreign-data/read-rows.ts';
import { marloProjectsFolder } from './marlo-format.ts';

interface DirectoryReference {
  /** The folder without links on its path. */
  path: string;
  sourcePath: string;
  /** Whether it belongs to Marlo. */
  managed: boolean;
}

/** Returns where a folder may lie that Marlo names by an absolute path or one relative to its workspaces. */
export function directoryReferenceCandidates(workspaceRoot: string, reference: string): string[] {
  const name = reference.trim();
  if (name === '' || name.includes('\0')) return [];
  if (path.isAbsolute(name)) return [path.resolve(name)];
  // Windows would look up a path such as "C:notes" in the current folder of that drive.
  if (/^[a-z]:/i.test(name)) return [];
  return [workspaceRoot, path.join(workspaceRoot, marloProjectsFolder)].flatMap((base) => {
    const candidate = path.resolve(base, name);
    return isPathInside(base, candidate) ? candidate : [];
  });
}

/** Finds the existing folders that a reference can mean. A relative one never leads out of the folder of the workspaces. */
export async function resolveDirectoryReferences(
  workspaceRoot: string,
  reference: string,
): Promise<DirectoryReference[]> {
  const managedRoot = await resolvePhysicalDirectory(workspaceRoot);
  const found = new Map<string, DirectoryReference>();
  for (const sourcePath of directoryReferenceCandidates(workspaceRoot, reference)) {
    const directory = await resolvePhysicalDirectory(sourcePath);
    if (directory === undefined || found.has(directory)) continue;
    const managed = managedRoot !== undefined && isPathInside(managedRoot, directory);
    if (!managed && !path.isAbsolute(reference.trim())) continue;
    found.set(directory, { path: directory, sourcePath, managed });
  }
  return [...found.values()];
}

/** Returns a test for files that Marlo's agent has produced. A text can name any other file as well. */
export function createArtifactFilter(
  database: Database.Database,
  workspaceRoot: string,
): (file: string) => boolean {
  const registered = new Set(listRegisteredMarloArtifactPaths(database));
  const root = toRealPath(workspaceRoot);
  return (file) => {
    if (!path.isAbsolute(file)) return false;
    const realPath = toRealPath(file);
    return isInsideDirectory(root, realPath) || registered.has(realPath);
  };
}

function listRegisteredMarloArtifactPaths(database: Database.Database): string[] {
  return readProjectedRows(database, 'project_artifacts', ['local_path']).flatMap((row) => {
    const file = readText(row.local_path);
    return file !== null && path.isAbsolute(file) ? toRealPath(file) : [];
  });
}

function toRealPath(file: string): string {
  try {
    return realpathSync(file);
  } catch {
    return path.resolve(file);
  }
}
