import { useMutation, useQuery } from '@tanstack/react-query';
import { Download, ExternalLink, FolderOpen } from 'lucide-react';
import type { CloudOutput } from '#main/lib/cloud-tasks/files/cloud-task-output-service.ts';
import { showCloudError } from '#renderer/platform/cloud-tasks/cloud-errors.ts';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { FileIcon } from '#renderer/platform/design/file-icon.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { formatSize } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { fileNameOf } from '#shared/files/file-name.ts';
import { type BackgroundFile, toBackgroundFileTab } from './file-tabs.ts';

interface TaskFilesProps {
  scope: CloudScope;
  taskId: string;
  onClose: () => void;
}

/** The right to open a listed file ends after a minute. */
const refreshMs = 45_000;

/** Lists what a task has made. */
export function TaskFiles({ scope, taskId, onClose }: TaskFilesProps) {
  const { cloudTasks } = useRpc();
  const files = useQuery({
    ...cloudTasks.listOutputs.queryOptions({ scope, taskId }),
    staleTime: 0,
    refetchInterval: refreshMs,
  });
  const action = {
    meta: { showsFailure: true },
    onError: showCloudError,
  };
  const panel = useTaskPanel(taskId, true);
  const show = useMutation({
    ...action,
    mutationFn: ({ resourceId }: CloudOutput) =>
      cloudTasks.captureSideArtifact.query({ scope, taskId, resourceId }),
    onSuccess(file) {
      panel.open(toBackgroundFileTab(file));
      onClose();
    },
  });
  const openOutside = useMutation({ ...cloudTasks.openOutput.mutationOptions(), ...action });
  const download = useMutation({
    ...cloudTasks.downloadOutput.mutationOptions(),
    ...action,
    onSuccess(result) {
      if (result.status === 'saved') {
        toast.success(t('backgroundTasks.file.saved', { path: result.path }));
      }
    },
  });
  const nameFile = ({ resourceId, actionCapabilityId }: CloudOutput) => ({
    scope,
    taskId,
    resourceId,
    actionCapabilityId,
  });
  return (
    <Dialog isOpen onClose={onClose} title={t('backgroundTasks.files')}>
      {files.data?.length === 0 && (
        <EmptyState
          icon={FolderOpen}
          title={t('backgroundTasks.files.none')}
          text={t('backgroundTasks.files.none.text')}
        />
      )}
      {files.data && files.data.length > 0 && (
        <List label={t('backgroundTasks.files')} isLabelHidden isPlain>
          {files.data.map((file) => {
            const { resourceId, name, size } = file;
            return (
              <ListRow
                key={resourceId}
                picture={<FileIcon name={name} />}
                title={name}
                text={formatSize(size)}
                onOpen={() => show.mutate(file)}
              >
                <IconButton
                  icon={ExternalLink}
                  label={t('backgroundTasks.files.openOutside', { name })}
                  onClick={() => openOutside.mutate(nameFile(file))}
                />
                <IconButton
                  icon={Download}
                  label={t('backgroundTasks.files.save', { name })}
                  onClick={() => download.mutate(nameFile(file))}
                />
              </ListRow>
            );
          })}
        </List>
      )}
      {files.isPending && <SkeletonLines label={t('design.loading')} count={3} />}
      {files.isLoadingError && (
        <ErrorState error={files.error} onRetry={() => void files.refetch()} />
      )}
    </Dialog>
  );
}

interface ProducedFile {
  scope: CloudScope;
  taskId: string;
  path: string;
}

/** Returns the file that the conversation names, or undefined if its name does not tell which one it is. */
export async function findProducedFile(
  {
    listOutputs,
    captureSideArtifact,
  }: Pick<RpcApi['cloudTasks'], 'listOutputs' | 'captureSideArtifact'>,
  { scope, taskId, path }: ProducedFile,
): Promise<BackgroundFile | undefined> {
  try {
    // An attachment often has the same name as the result that was made from it.
    const kind = path.split('/').includes('output') ? 'artifact' : 'workspace';
    const files = await listOutputs.query({ scope, taskId, kind });
    const [file, ...others] = files.filter(({ name }) => name === fileNameOf(path));
    if (!file || others.length > 0) return undefined;
    return await captureSideArtifact.query({ scope, taskId, resourceId: file.resourceId });
  } catch {
    // The list of the files says what is wrong.
    return undefined;
  }
}
