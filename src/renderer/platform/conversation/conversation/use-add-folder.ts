import { useMutation } from '@tanstack/react-query';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { fileNameOf } from '#shared/files/file-name.ts';

/** Returns a function that lets the user choose folders which the task's agent may use as well, even in a running turn. */
export function useAddFolder(chatId: string): () => void {
  const { chats, files } = useRpc();
  const add = useMutation({
    ...chats.addDirectories.mutationOptions(),
    onSuccess: (added) => {
      for (const path of added) toast.success(t('chat.folderAdded', { name: fileNameOf(path) }));
    },
  });
  const pick = useMutation({
    ...files.selectFilesAndFolders.mutationOptions(),
    onSuccess: ({ paths }) => {
      const directories = paths.map(({ path }) => path);
      if (directories.length > 0) add.mutate({ id: chatId, directories });
    },
  });
  return () => pick.mutate({ type: 'folders', title: t('composer.addFolder'), multiSelect: true });
}
