import type { FailureTexts } from '#renderer/platform/design/failure-text.ts';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { announceSavedCopy } from '#renderer/platform/viewers/use-save-as.ts';
import { artifactSpaceSessionId } from '#shared/artifact-space/records.ts';

export const computerFileFailures: FailureTexts = {
  METADATA_COMPUTER_OFFLINE: 'taskEnvironment.computerOff.file',
  FILE_NOT_FOUND: 'backgroundTasks.file.gone',
  FILE_ACCESS_DENIED: 'chat.fileDenied',
  FILE_TOO_LARGE: 'backgroundTasks.file.tooLarge',
};

/** Saves a copy of a file that a task has made on another computer where the user chooses. */
export async function saveComputerFile(
  { desktopMetadata, files }: Pick<RpcApi, 'desktopMetadata' | 'files'>,
  file: { taskId: string; path: string },
): Promise<void> {
  try {
    const path = await desktopMetadata.copyFile.mutate(file);
    announceSavedCopy(await files.saveAs.mutate({ subChatId: artifactSpaceSessionId, path }));
  } catch (error) {
    showErrorToast(error, computerFileFailures);
  }
}
