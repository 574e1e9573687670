import { useMutation } from '@tanstack/react-query';
import type { FailureTexts } from '../design/failure-text.ts';
import { showErrorToast, toast } from '../design/toast.tsx';
import { useRpc } from '../identity/page-context.ts';
import { t } from '../locale/t.ts';
import { readFailureCode } from '../rpc/error-classifiers.ts';

export const fileFailures: FailureTexts = {
  FILE_NOT_FOUND: 'chat.fileGone',
  FILE_ACCESS_DENIED: 'chat.fileDenied',
  CAPABILITY_UNAVAILABLE: 'fileActions.copyUnavailable',
};

/** Returns actions that open, reveal or copy a file of the conversation on the desktop. */
export function useFileActions(subChatId: string) {
  const { files } = useRpc();
  const { mutate: run } = useMutation({
    meta: { showsFailure: true },
    mutationFn: ({ act, path }: { act: typeof files.openFile.mutate; path: string }) =>
      act({ subChatId, path }),
    onError: (error, { path }) => {
      if (readFailureCode(error) !== 'PROGRAM_FAILED') showErrorToast(error, fileFailures);
      else toast.error(t('chat.noProgram', { path }));
    },
  });
  return {
    open: (path: string) => run({ act: files.openFile.mutate, path }),
    openWindow: (path: string) => run({ act: files.openWindow.mutate, path }),
    copy: (path: string) => run({ act: files.copyFile.mutate, path }),
    showInFolder: (path: string) => run({ act: files.showInFolder.mutate, path }),
  };
}
