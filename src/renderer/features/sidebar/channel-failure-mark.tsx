import { useQuery, useQueryClient } from '@tanstack/react-query';
import { Unplug } from 'lucide-react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { channelNameOf } from '#renderer/platform/im-channels/channel-names.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';

/** Warns that the chat app is not connected, and says why. */
export function ChannelFailureMark({ channelId }: { channelId: string }) {
  const { channels } = useRpc();
  const queryClient = useQueryClient();
  const { data: statuses } = useQuery(channels.getStatusesInUse.queryOptions());
  useSubscription(channels.statusChanges, undefined, {
    onData: () => void queryClient.invalidateQueries(channels.getStatusesInUse.queryFilter()),
  });
  const { status, error: reason } = statuses?.[channelId] ?? {};
  // A first attempt to connect has no error yet.
  if (status !== 'failed' && !(status === 'connecting' && reason)) return null;
  const name = channelNameOf(channelId);
  const text = reason
    ? t('channels.failed', { name, reason })
    : t('channels.failed.unknown', { name });
  return (
    <span title={text} className="ml-auto shrink-0">
      <Unplug size={14} className="text-danger" aria-hidden />
      <span className="sr-only">{text}</span>
    </span>
  );
}
