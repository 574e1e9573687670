import { t } from '#renderer/platform/locale/t.ts';
import type { ChatRecord } from '#shared/chats/chat-records.ts';
import { fileNameOf } from '#shared/files/file-name.ts';

type Places = Pick<ChatRecord, 'worktreePath' | 'hasPrivateWorkspace'>;

/** Returns the path relative to the task's folder, or undefined if it lies outside. */
export function pathInTask(path: string, { worktreePath }: Places): string | undefined {
  if (!worktreePath || !path.startsWith(worktreePath)) return undefined;
  const rest = path.slice(worktreePath.length);
  return /^[/\\]./.test(rest) ? rest.slice(1) : undefined;
}

/** Where tasks in the background put their results. */
const resultsFolder = /^\/workspace\/[^/]+\/work\/output$/;

/**
 * Returns a folder's display name. A generated task folder gets a label, because its name means nothing to
 * users.
 */
export function folderName(folder: string, { worktreePath, hasPrivateWorkspace }: Places): string {
  const isOwn =
    folder === '' || resultsFolder.test(folder) || (hasPrivateWorkspace && folder === worktreePath);
  return isOwn ? t('chat.ownFolder') : fileNameOf(folder);
}

/** Returns an empty string for a file that lies in the task's folder itself and has a path relative to it. */
export function folderOf(path: string): string {
  return path.replace(/(?:^|[/\\])[^/\\]*$/, '');
}
