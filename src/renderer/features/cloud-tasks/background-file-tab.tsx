import { keepPreviousData, useQuery } from '@tanstack/react-query';
import { FileX } from 'lucide-react';
import { useMemo } from 'react';
import { previewReferenceSchema } from '#renderer/platform/annotations/reference.ts';
import { mapCloudConversationError } from '#renderer/platform/cloud-tasks/cloud-errors.ts';
import {
  useCloudCapabilities,
  useCloudTaskList,
} from '#renderer/platform/cloud-tasks/use-cloud-tasks.ts';
import { draftInTask } from '#renderer/platform/composer/draft.ts';
import { useAnnotate } from '#renderer/platform/composer/use-annotate.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { readRpcErrorDetails } from '#renderer/platform/rpc/error-classifiers.ts';
import { FileView } from '#renderer/platform/viewers/file-view.tsx';
import { ViewerLoading } from '#renderer/platform/viewers/viewer-states.tsx';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import { artifactSpaceSessionId } from '#shared/artifact-space/records.ts';
import { readBackgroundFile } from './file-tabs.ts';

/** Shows a file that a task in the background has written. What the user marks in it goes into the next message. */
export default function BackgroundFileTab({ chat, subChatId, tab }: PanelTabProps) {
  const { cloudTasks } = useRpc();
  const { value: capabilities } = useCloudCapabilities();
  const status = useCloudTaskList()?.tasks.find(({ ref }) => ref.id === chat.id)?.status;
  const file = readBackgroundFile(tab);
  const focused = useMemo(
    () => previewReferenceSchema.safeParse(tab.data?.focused).data,
    [tab.data],
  );
  const draftName = draftInTask(chat.id, subChatId, false);
  const annotate = useAnnotate(draftName);
  const scope = capabilities?.ready ? capabilities.scope : undefined;
  const copy = useQuery({
    // The task may change the file in each turn.
    queryKey: ['background-file', scope, chat.id, file, status],
    enabled: scope !== undefined && file !== undefined,
    gcTime: 0,
    placeholderData: keepPreviousData,
    queryFn: () =>
      cloudTasks.restoreSideArtifact.mutate({ scope: scope!, taskId: chat.id, file: file! }),
  });
  if (copy.isError) {
    const { cloudErrorCode: code } = readRpcErrorDetails(copy.error) ?? {};
    const isGone = code === 'ARTIFACT_DELETED' || code === 'NOT_FOUND';
    return (
      <EmptyState
        icon={FileX}
        title={t(isGone ? 'chat.fileGone' : mapCloudConversationError(copy.error))}
      >
        {!isGone && <Button onClick={() => void copy.refetch()}>{t('common.retry')}</Button>}
      </EmptyState>
    );
  }
  if (!copy.data || !file) return <ViewerLoading />;
  const { filePath, taskPath } = copy.data;
  // The viewers show copies of files from elsewhere under this id.
  const shown = { subChatId: artifactSpaceSessionId, path: filePath, name: file.name };
  const { name } = file;
  return (
    <FileView
      key={filePath}
      file={shown}
      focused={focused}
      // The task does not see the copy.
      onAnnotate={
        taskPath === undefined
          ? undefined
          : (added) => annotate({ ...added, source: { id: taskPath, name } })
      }
    />
  );
}
