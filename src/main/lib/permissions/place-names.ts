import { homedir } from 'node:os';
import path from 'node:path';
import { isTaskDirectory } from '#main/lib/data/workspaces/private-workspaces.ts';
import { isPathInside } from '#platform/system/path-inside.ts';

/** A file as people find it: from the directory of the task, or from their home. */
export function nameFile(file: string, taskDirectory: string): string {
  return isPathInside(taskDirectory, file)
    ? path.relative(taskDirectory, file) || '.'
    : fromHome(file);
}

/** Undefined for a directory that was made for the task: its address tells the user nothing. */
export function nameFolder(directory: string, taskDirectory: string): string | undefined {
  if (!isTaskDirectory(taskDirectory)) return fromHome(directory);
  return directory === taskDirectory ? undefined : nameFile(directory, taskDirectory);
}

function fromHome(file: string): string {
  const home = homedir();
  return isPathInside(home, file) ? path.join('~', path.relative(home, file)) : file;
}
