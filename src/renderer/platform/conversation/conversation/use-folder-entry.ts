import { useMutation } from '@tanstack/react-query';
import type { FolderEntry } from '#renderer/platform/composer/plus-menu.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { fileNameOf } from '#shared/files/file-name.ts';
import type { ShownChat } from './use-conversation.ts';

/**
 * Returns the menu entry for choosing folders which the task's agent may use as well, even in a running turn. In the
 * conversation of a chat app, the agent uses them for everybody who writes there.
 */
export function useFolderEntry({ id, channel }: Pick<ShownChat, 'id' | 'channel'>): FolderEntry {
  const { chats, files } = useRpc();
  const add = useMutation({
    ...chats.addDirectories.mutationOptions(),
    onSuccess: (added) => {
      const notice = channel ? 'chat.folderShared' : 'chat.folderAdded';
      for (const path of added) toast.success(t(notice, { name: fileNameOf(path) }));
    },
  });
  const pick = useMutation({
    ...files.selectFilesAndFolders.mutationOptions(),
    onSuccess: ({ paths }) => {
      const directories = paths.map(({ path }) => path);
      if (directories.length > 0) add.mutate({ id, directories });
    },
  });
  const label = t(channel ? 'composer.shareFolder' : 'composer.addFolder');
  return {
    label,
    onSelect: () => pick.mutate({ type: 'folders', title: label, multiSelect: true }),
  };
}
