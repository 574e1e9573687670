import { useMutation } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { useConversation } from '../conversation/use-conversation.ts';

/** What the desktop does with a file of the conversation. */
export function useFileActions() {
  const { subChatId } = useConversation();
  const { files } = useRpc();
  const open = useMutation(files.openFile.mutationOptions());
  const showInFolder = useMutation(files.showInFolder.mutationOptions());
  return {
    open: (path: string) => open.mutate({ subChatId, path }),
    showInFolder: (path: string) => showInFolder.mutate({ subChatId, path }),
  };
}
