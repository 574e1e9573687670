import { useQuery } from '@tanstack/react-query';
import { FileX } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { readRpcErrorDetails } from '#renderer/platform/rpc/error-classifiers.ts';
import { FileView } from '#renderer/platform/viewers/file-view.tsx';
import { ViewerLoading } from '#renderer/platform/viewers/viewer-states.tsx';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import { artifactSpaceSessionId } from '#shared/artifact-space/records.ts';
import { readSpaceFile } from './file-tabs.ts';

/** Shows a copy of a file from the drive of a space. */
export default function SpaceFileTab({ tab, isActive }: PanelTabProps) {
  const { drive } = useRpc().collaborationSpace;
  const file = readSpaceFile(tab);
  const copy = useQuery({
    queryKey: ['space-file', file],
    enabled: file !== undefined && isActive,
    // Another member may have replaced the file since it was last shown.
    refetchOnMount: 'always',
    queryFn: () => drive.cacheFile.mutate(file!),
  });
  const { httpStatus } = readRpcErrorDetails(copy.error) ?? {};
  const isGone = !file || httpStatus === '404' || httpStatus === '403';
  if (isGone || copy.isLoadingError) {
    return (
      <EmptyState icon={FileX} title={t(isGone ? 'chat.fileGone' : 'spaceChat.file.failed')}>
        {!isGone && <Button onClick={() => void copy.refetch()}>{t('common.retry')}</Button>}
      </EmptyState>
    );
  }
  if (!copy.data) return <ViewerLoading />;
  const { filePath: path, fileName: name } = copy.data;
  // The viewers show copies of files from elsewhere under this id.
  return <FileView key={path} file={{ subChatId: artifactSpaceSessionId, path, name }} />;
}
