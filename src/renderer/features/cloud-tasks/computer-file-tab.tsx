import { useQuery } from '@tanstack/react-query';
import { useEffect, useRef } from 'react';
import { useComputerTasks } from '#renderer/platform/cloud-tasks/computer-tasks.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { FileView } from '#renderer/platform/viewers/file-view.tsx';
import { ViewerLoading, ViewerNotice } from '#renderer/platform/viewers/viewer-states.tsx';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import { artifactSpaceSessionId } from '#shared/artifact-space/records.ts';
import { fileNameOf } from '#shared/files/file-name.ts';
import { computerFileFailures } from './save-computer-file.ts';

/** Shows a copy of a file that a task has made on another computer. */
export default function ComputerFileTab({ chat, tab }: PanelTabProps) {
  const { desktopMetadata } = useRpc();
  const { id: path, title: name = fileNameOf(path) } = tab;
  const copy = useQuery({
    queryKey: ['computer-file', chat.id, path],
    queryFn: () => desktopMetadata.copyFile.mutate({ taskId: chat.id, path }),
  });
  const { error, refetch } = copy;
  const task = useComputerTasks().tasks.find(({ ref }) => ref.id === chat.id);
  const isSettled = task?.status !== 'running' && task?.computer?.isOnline !== false;
  const wasSettled = useRef(isSettled);
  useEffect(() => {
    // The turn may have changed the file, or the computer was off when the file was asked for.
    if (isSettled && !wasSettled.current) void refetch();
    wasSettled.current = isSettled;
  }, [isSettled, refetch]);
  const retry = (): void => void refetch();
  if (copy.data === undefined) {
    return error ? (
      <ErrorState error={error} texts={computerFileFailures} onRetry={retry} />
    ) : (
      <ViewerLoading />
    );
  }
  // The viewers show copies of files from elsewhere under this id.
  const shown = { subChatId: artifactSpaceSessionId, path: copy.data, name };
  return (
    <>
      {/* The user may be reading the earlier copy. */}
      {error && (
        <ViewerNotice
          action={
            <Button kind="quiet" size="small" onClick={retry}>
              {t('common.retry')}
            </Button>
          }
        >
          {failureText(error, computerFileFailures)}
        </ViewerNotice>
      )}
      <FileView key={copy.data} file={shown} />
    </>
  );
}
