import { useMutation } from '@tanstack/react-query';
import { toast } from 'sonner';
import type { FailureTexts } from '#renderer/platform/design/failure-text.ts';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { readFailureCode } from '#renderer/platform/rpc/error-classifiers.ts';

const failures: FailureTexts = {
  FILE_NOT_FOUND: 'chat.fileGone',
  FILE_ACCESS_DENIED: 'chat.fileDenied',
};

/** Returns actions that open or reveal a file of the conversation on the desktop. */
export function useFileActions(subChatId: string) {
  const { files } = useRpc();
  const { mutate: run } = useMutation({
    meta: { showsFailure: true },
    mutationFn: ({ act, path }: { act: typeof files.openFile.mutate; path: string }) =>
      act({ subChatId, path }),
    onError: (error, { path }) => {
      if (readFailureCode(error) !== 'PROGRAM_FAILED') showErrorToast(error, failures);
      else toast.error(t('chat.noProgram', { path }));
    },
  });
  return {
    open: (path: string) => run({ act: files.openFile.mutate, path }),
    showInFolder: (path: string) => run({ act: files.showInFolder.mutate, path }),
  };
}
