import { homedir } from 'node:os';
import path from 'node:path';
import { isTaskDirectory } from '#main/lib/data/workspaces/private-workspaces.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import type { Translator } from '#shared/locale/translate.ts';

/** Returns the path relative to the task's folder or, failing that, to the home directory. */
export function nameFile(file: string, taskDirectory: string): string {
  return isPathInside(taskDirectory, file)
    ? path.relative(taskDirectory, file) || '.'
    : fromHome(file);
}

/** Returns a folder's display path, or undefined for a generated task folder, whose path means nothing to users. */
export function nameFolder(directory: string, taskDirectory: string): string | undefined {
  if (!isTaskDirectory(taskDirectory)) return fromHome(directory);
  return directory === taskDirectory ? undefined : nameFile(directory, taskDirectory);
}

function fromHome(file: string): string {
  const home = homedir();
  return isPathInside(home, file) ? path.join('~', path.relative(home, file)) : file;
}

/** Names the folder as a detail of an approval, unless it was generated for the task. */
export function listFolder(
  directory: string,
  taskDirectory: string,
  t: Translator,
): NonNullable<ApprovalDescription['details']> {
  const value = nameFolder(directory, taskDirectory);
  return value === undefined ? [] : [{ name: t('interaction.directory'), value }];
}
