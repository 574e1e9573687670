import { useMutation } from '@tanstack/react-query';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { channelNameOf } from '#renderer/platform/im-channels/channel-names.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { channelFailures } from './channel-failures.ts';
import { useRefreshChannels } from './use-refresh-channels.ts';

/** Connects a channel again, or removes it after a question. */
export function useChannelActions(channelId: string) {
  const { channels } = useRpc();
  const refresh = useRefreshChannels();
  const name = channelNameOf(channelId);
  const common = {
    meta: { showsFailure: true },
    onError: (error: unknown) => showErrorToast(error, channelFailures),
  };
  const restart = useMutation({
    ...channels.restart.mutationOptions(),
    ...common,
    async onSuccess(status) {
      await refresh();
      // One that is switched off stays so.
      if (status !== 'stopped') toast.success(t('channels.restartSuccess', { name }));
    },
  });
  const remove = useMutation({
    ...channels.delete.mutationOptions(),
    ...common,
    async onSuccess() {
      await refresh();
      toast.success(t('channels.deleteSuccess', { name }));
    },
  });
  return {
    isRestarting: restart.isPending,
    restart: () => restart.mutate({ channelId }),
    remove: async (): Promise<void> => {
      const isAgreed = await confirm({
        title: t('channels.delete.title', { name }),
        text: t('channels.delete.text'),
        action: t('channels.delete'),
        isDangerous: true,
      });
      if (isAgreed) remove.mutate({ channelId });
    },
  };
}
