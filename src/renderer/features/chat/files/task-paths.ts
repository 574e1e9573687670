import { t } from '#renderer/platform/locale/t.ts';
import type { ChatRecord } from '#shared/chats/chat-records.ts';
import { fileNameOf } from '#shared/files/file-name.ts';

type Places = Pick<ChatRecord, 'worktreePath' | 'hasPrivateWorkspace'>;

/** The path from the task's folder on; undefined for what lies elsewhere. */
export function pathInTask(path: string, { worktreePath }: Places): string | undefined {
  if (!worktreePath || !path.startsWith(worktreePath)) return undefined;
  const rest = path.slice(worktreePath.length);
  return /^[/\\]./.test(rest) ? rest.slice(1) : undefined;
}

/** A folder as the reader of the task knows it. One that was made for the task has no name that says anything. */
export function folderName(folder: string, { worktreePath, hasPrivateWorkspace }: Places): string {
  return hasPrivateWorkspace && folder === worktreePath ? t('chat.ownFolder') : fileNameOf(folder);
}

export function folderOf(path: string): string {
  return path.replace(/[/\\][^/\\]*$/, '');
}
