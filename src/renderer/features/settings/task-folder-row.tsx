import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { Button } from '#renderer/platform/design/button.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';

/** Lets the user choose where tasks without a working folder store their files. */
export function TaskFolderRow() {
  const { files, settings } = useRpc();
  const queryClient = useQueryClient();
  const folder = useQuery(settings.getTaskFolder.queryOptions()).data;
  const change = useMutation({
    ...settings.setTaskFolder.mutationOptions(),
    meta: { showsFailure: true },
    onError: (error) =>
      showErrorToast(error, { TASK_FOLDER_UNAVAILABLE: 'settings.taskFolder.unavailable' }),
    onSettled: () => queryClient.invalidateQueries(settings.getTaskFolder.queryFilter()),
  });
  const title = t('settings.taskFolder.choose');
  const pick = useMutation({
    mutationFn: () =>
      files.selectFilesAndFolders.mutate({ type: 'folders', title, multiSelect: false }),
    onSuccess: ({ paths: [picked] }) => picked && change.mutate({ folder: picked.path }),
  });
  return (
    <SettingsRow
      title={t('settings.taskFolder')}
      text={folder ? t('settings.taskFolder.chosen', { folder }) : t('settings.taskFolder.own')}
    >
      <div className="flex gap-2">
        {folder && (
          <Button kind="quiet" onClick={() => change.mutate({ folder: null })}>
            {t('settings.taskFolder.reset')}
          </Button>
        )}
        <Button isBusy={change.isPending} onClick={() => pick.mutate()}>
          {title}
        </Button>
      </div>
    </SettingsRow>
  );
}
