import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { formatMoment, joinSentences } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';

const pollMs = 2000;

/** Moves the memory to the cloud and shows how far that is. It is hidden from accounts without cloud memory. */
export function CloudRow() {
  const { awareness } = useRpc();
  const { data } = useQuery({
    ...awareness.getCloudMemoryStatus.queryOptions(),
    refetchInterval: ({ state }) => (state.data?.status === 'syncing' ? pollMs : false),
  });
  const queryClient = useQueryClient();
  const status = data?.status;
  const followMove = useEffectEvent(() => {
    void queryClient.invalidateQueries(awareness.getSettings.queryFilter());
  });
  useEffect(() => {
    // A finished move may have switched the memory on.
    if (status === 'completed') followMove();
  }, [status]);
  const onSettled = () =>
    queryClient.invalidateQueries(awareness.getCloudMemoryStatus.queryFilter());
  const move = useMutation({ ...awareness.startMemoryMigration.mutationOptions(), onSettled });
  const skip = useMutation({ ...awareness.skipMemoryMigration.mutationOptions(), onSettled });
  const sync = useMutation({ ...awareness.syncCloudMemory.mutationOptions(), onSettled });
  const useCloud = useMutation({ ...awareness.useCloudMemory.mutationOptions(), onSettled });
  if (!data || !status || status === 'none') return null;
  const { lastSyncedAt } = data;
  const isOpen = status === 'waiting' || status === 'failed';
  const askAndUseCloud = async (): Promise<void> => {
    const isAgreed = await confirm({
      title: t('memory.cloud.useCloud.title'),
      text: t('memory.cloud.useCloud.text'),
      action: t('memory.cloud.useCloud.action'),
    });
    if (isAgreed) useCloud.mutate();
  };
  const text = [t(`memory.cloud.${status}`)];
  if (status === 'failed' && data.isTooLarge) text.push(t('memory.cloud.tooLarge'));
  if (status === 'completed' && lastSyncedAt !== null) {
    text.push(t('memory.cloud.lastSynced', { time: formatMoment(new Date(lastSyncedAt)) }));
  }
  return (
    <SettingsRow title={t('memory.cloud')} text={joinSentences(text)}>
      <div className="flex flex-wrap gap-2">
        {status === 'completed' && (
          <Button isBusy={sync.isPending} onClick={() => sync.mutate()}>
            {t('memory.cloud.sync')}
          </Button>
        )}
        {(isOpen || status === 'skipped') && (
          <Button isBusy={move.isPending} onClick={() => move.mutate()}>
            {t('memory.cloud.move')}
          </Button>
        )}
        {isOpen && (
          <Button kind="quiet" onClick={() => void askAndUseCloud()}>
            {t('memory.cloud.useCloud')}
          </Button>
        )}
        {(isOpen || status === 'syncing') && (
          <Button kind="quiet" isBusy={skip.isPending} onClick={() => skip.mutate()}>
            {t('memory.cloud.skip')}
          </Button>
        )}
      </div>
    </SettingsRow>
  );
}
