import { useMutation } from '@tanstack/react-query';
import type { ConversationFile } from '#shared/files/file-records.ts';
import { showErrorToast, toast } from '../design/toast.tsx';
import { useRpc } from '../identity/page-context.ts';
import { t } from '../locale/t.ts';
import type { RpcApi } from '../rpc/rpc-api.ts';
import { fileFailures } from './use-file-actions.ts';

type SaveResult = Awaited<ReturnType<RpcApi['files']['saveAs']['mutate']>>;

export function announceSavedCopy(result: SaveResult): void {
  if (result.state === 'saved') toast(t('fileActions.saved', { path: result.filePath }));
  else if (result.state === 'failed') toast.error(t('fileActions.saveFailed'));
}

/** Returns an action that saves a copy of the file where the user chooses. */
export function useSaveAs({ subChatId, path }: ConversationFile): () => void {
  const { files } = useRpc();
  const { mutate } = useMutation({
    meta: { showsFailure: true },
    mutationFn: () => files.saveAs.mutate({ subChatId, path }),
    onSuccess: announceSavedCopy,
    onError: (error) => showErrorToast(error, fileFailures),
  });
  return () => mutate();
}
