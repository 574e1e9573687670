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
  const panel = useTaskPanel(taskId, { isBackground: true });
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
    ...action,
    mutationFn: (file: CloudOutput) => saveFile(cloudTasks, { scope, taskId, file }),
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
                  onClick={() => openOutside.mutate({ scope, taskId, ...nameFile(file) })}
                />
                <IconButton
                  icon={Download}
                  label={t('backgroundTasks.files.save', { name })}
                  onClick={() => download.mutate(file)}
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
async function findOutput(
  { listOutputs }: Pick<RpcApi['cloudTasks'], 'listOutputs'>,
  { scope, taskId, path }: ProducedFile,
): Promise<CloudOutput | undefined> {
  // An attachment often has the same name as the result that was made from it.
  const kind = path.split('/').includes('output') ? 'artifact' : 'workspace';
  const files = await listOutputs.query({ scope, taskId, kind });
  const [file, ...others] = files.filter(({ name }) => name === fileNameOf(path));
  return others.length > 0 ? undefined : file;
}

/** Returns what a tab needs to show the file that the conversation names, if it is certain which one it is. */
export async function findProducedFile(
  rpc: Pick<RpcApi['cloudTasks'], 'listOutputs' | 'captureSideArtifact'>,
  produced: ProducedFile,
): Promise<BackgroundFile | undefined> {
  try {
    const { scope, taskId } = produced;
    const file = await findOutput(rpc, produced);
    if (!file) return undefined;
    const { resourceId } = file;
    return await rpc.captureSideArtifact.query({ scope, taskId, resourceId });
  } catch {
    // The list of the files says what is wrong.
    return undefined;
  }
}

/** Saves the file that the conversation names. Returns false if it is not certain which one it is. */
export async function saveProducedFile(
  rpc: Pick<RpcApi['cloudTasks'], 'listOutputs' | 'downloadOutput'>,
  produced: ProducedFile,
): Promise<boolean> {
  try {
    const file = await findOutput(rpc, produced);
    if (file) await saveFile(rpc, { ...produced, file });
    return file !== undefined;
  } catch (error) {
    showCloudError(error);
    return true;
  }
}

function nameFile({ resourceId, actionCapabilityId }: CloudOutput) {
  return { resourceId, actionCapabilityId };
}

/** Asks where to save a file. */
async function saveFile(
  { downloadOutput }: Pick<RpcApi['cloudTasks'], 'downloadOutput'>,
  { scope, taskId, file }: { scope: CloudScope; taskId: string; file: CloudOutput },
): Promise<void> {
  const result = await downloadOutput.mutate({ scope, taskId, ...nameFile(file) });
  if (result.status === 'saved') {
    toast.success(t('backgroundTasks.file.saved', { path: result.path }));
  }
}
