import { existsSync } from 'node:fs';
import { realpath, rm } from 'node:fs/promises';
import path from 'node:path';
import { physicalPath } from '#main/lib/system/claim-files/path-key.ts';
import { restoreClaimDirectoryRemovalPermissions } from '#main/lib/system/claim-files/remove-directory.ts';
import { readProgramOutput } from '#main/lib/system/program-output.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { errorCode } from '#shared/errors.ts';
import { resolveInside } from '#platform/system/path-inside.ts';
import type { chats } from '../chats/schema.ts';
import { prepared } from '../db/database.ts';

type ChatPaths = Pick<typeof chats.$inferSelect, 'id' | 'worktreePath' | 'outputDirectory'>;

/**
 * Returns whether the path is a managed task directory: directly below the root, or below a date such as
 * "2026-03-01".
 */
export function isManagedChatWorkspacePath(workspace: string, root: string): boolean {
  const [first = '', ...deeper] = path.relative(root, workspace).split(path.sep);
  if (deeper.length === 0) return first !== '' && first !== '..' && !isDayName(first);
  return deeper.length === 1 && isDay(first);
}

/** Lists the managed directories that may be removed together with the chat. */
export function resolveChatPrivateWorkspaces(chat: ChatPaths, root: string): string[] {
  const { id, worktreePath, outputDirectory } = chat;
  const directories = [path.join(root, id)];
  if (worktreePath) directories.push(worktreePath);
  if (outputDirectory && path.basename(outputDirectory) === 'outputs') {
    directories.push(path.dirname(outputDirectory));
  }
  return [...new Set(directories)].filter((directory) =>
    isManagedChatWorkspacePath(directory, root),
  );
}

/** Removes the directory and its contents without following links. */
export async function removeManagedChatWorkspace(workspace: string, root: string): Promise<void> {
  if (!existsSync(root)) return;
  const parent = await resolveInside(root, path.relative(root, path.dirname(workspace)));
  const directory = path.join(parent, path.basename(workspace));
  const remove = (): Promise<void> => rm(directory, { recursive: true, force: true });
  await remove().catch(async (error: unknown) => {
    if (errorCode(error) === 'ENAMETOOLONG') {
      // A program can have created folders that no path reaches. This one goes from folder to folder.
      await readProgramOutput(runProgram, 'rm', ['-rf', '--', directory]);
      return;
    }
    if (errorCode(error) !== 'EACCES') throw error;
    // Some programs protect their caches from changes.
    await restoreClaimDirectoryRemovalPermissions(await realpath(directory));
    await remove();
  });
}

const isInside = (column: string): string =>
  `substr(${column} || $separator, 1, length($workspace) + 1) = $workspace || $separator`;
const hasInside = (list: string): string =>
  `(${list} IS NOT NULL AND EXISTS (SELECT 1 FROM json_each(iif(json_valid(${list}), ${list}, '[]')) AS entry
      WHERE ${isInside('entry.value')}))`;

/** Returns the id of another chat, a project or a scheduled task, of any identity, that uses the directory. */
export function findWorkspaceUser(workspace: string, chatId: string): string | undefined {
  // A chosen folder may be stored by its real path, while the root is reached through a link.
  const paths = [...new Set([workspace, physicalPath(workspace)])];
  return paths.map((directory) => findUserOf(directory, chatId)).find((id) => id !== undefined);
}

function findUserOf(workspace: string, chatId: string): string | undefined {
  // Chats and scheduled tasks without a directory of their own work in that of their workspace project.
  return prepared<{ id: string }>(
    `SELECT id FROM chats WHERE id <> $chatId AND (id = $name OR ${isInside('worktree_path')}
       OR ${isInside('output_directory')} OR ${hasInside('additional_directories')})
     UNION ALL SELECT id FROM local_projects WHERE deleted_at IS NULL AND ${hasInside('root_paths')}
     UNION ALL SELECT id FROM scheduled_tasks WHERE deleted_at IS NULL
       AND ${isInside(`iif(json_valid(payload), payload ->> '$.cwd', NULL)`)}
     UNION ALL SELECT id FROM projects WHERE ${isInside('path')} AND (
       EXISTS (SELECT 1 FROM chats WHERE project_id = projects.id AND id <> $chatId AND worktree_path IS NULL)
       OR EXISTS (SELECT 1 FROM scheduled_tasks WHERE project_id = projects.id AND deleted_at IS NULL))
     LIMIT 1`,
  ).get({ workspace, chatId, name: path.basename(workspace), separator: path.sep })?.id;
}

/**
 * Returns whether the application created the directory for one task, in its own root or in the user's task
 * folder.
 */
export function isTaskDirectory(directory: string): boolean {
  return isDay(path.basename(path.dirname(directory)));
}

function isDayName(name: string): boolean {
  return /^\d{4}-\d{2}-\d{2}$/.test(name);
}

function isDay(name: string): boolean {
  const time = isDayName(name) ? Date.parse(`${name}T00:00:00Z`) : Number.NaN;
  return !Number.isNaN(time) && new Date(time).toISOString().startsWith(name);
}
