import { Folder } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { ChatRecord } from '#shared/chats/chat-records.ts';
import { folderName } from '#renderer/platform/conversation/files/task-paths.ts';
import { useFileActions } from '#renderer/platform/viewers/use-file-actions.ts';

/** Shows the name of the task's folder and opens it on click. */
export function TaskFolderButton({ chat, subChatId }: { chat: ChatRecord; subChatId: string }) {
  const { open } = useFileActions(subChatId);
  const { worktreePath: path } = chat;
  if (!path) return null;
  return (
    <Button
      kind="quiet"
      icon={Folder}
      title={path}
      aria-label={t('chat.openFolder', { name: folderName(path, chat) })}
      className="max-w-60"
      onClick={() => open(path)}
    >
      <span className="truncate max-sm:hidden @max-xl/task:hidden">{folderName(path, chat)}</span>
    </Button>
  );
}
