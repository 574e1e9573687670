import { useQuery, useQueryClient, useSuspenseQuery } from '@tanstack/react-query';
import { MessagesSquare } from 'lucide-react';
import { useEffect, useState } from 'react';
import { List } from '#renderer/platform/design/list.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { CHANNEL_IDS } from '#shared/im-channels/channels.ts';
import { ChannelFailure } from './channel-failure.tsx';
import { ChannelRow } from './channel-row.tsx';
import { ChannelDialog } from './dialogs/channel-dialog.tsx';
import { PairingCodeDialog } from './pairing/pairing-code-dialog.tsx';
import { useHiddenChannels } from './use-hidden-channels.ts';

/** Lists the chat apps with their states, those that work first. */
export function ChannelList() {
  const { channels } = useRpc();
  const queryClient = useQueryClient();
  const { data: statuses } = useSuspenseQuery(channels.getAllStatuses.queryOptions());
  const { data: availability } = useSuspenseQuery(channels.getAvailability.queryOptions());
  const { data: earlier = [] } = useQuery(channels.listMigrationPending.queryOptions());
  useSubscription(channels.statusChanges, undefined, {
    onData() {
      void queryClient.invalidateQueries(channels.getAllStatuses.queryFilter());
      void queryClient.invalidateQueries(channels.getAvailability.queryFilter());
      void queryClient.invalidateQueries(channels.listMigrationPending.queryFilter());
    },
  });
  useEffect(() => {
    // The list follows when newer policies arrive.
    channels.refreshAvailability.mutate().catch(() => {});
  }, [channels]);
  const hidden = useHiddenChannels();
  const [openId, setOpenId] = useState<string>();
  /** A cancelled dialog also calls this, once its answer arrives. Another one may be open by then. */
  const closeDialog = (): void => setOpenId((now) => (now === openId ? undefined : now));
  const [invitingId, setInvitingId] = useState<string>();
  const known = new Set<string>([...CHANNEL_IDS, ...Object.keys(statuses)]);
  const listed = Array.from(known, (id) => ({
    id,
    status: statuses[id]?.status ?? ('unconfigured' as const),
    error: statuses[id]?.error,
    denial: availability.reasons[id],
    isOff: statuses[id]?.status === 'stopped' && !statuses[id].isEnabled,
    isFromEarlierVersion: earlier.includes(id),
  })).filter(({ id }) => !hidden.has(id));
  const inUse = listed.filter(({ status }) => status !== 'unconfigured');
  const others = listed.filter(
    ({ id, status }) => status === 'unconfigured' && !availability.withoutServers.includes(id),
  );
  const failed = inUse.filter(({ status }) => status === 'failed');
  if (listed.length === 0) {
    return (
      <EmptyState icon={MessagesSquare} title={t('channels.none')} text={t('channels.none.text')} />
    );
  }
  return (
    <>
      {failed.length > 0 && (
        <div className="mb-6">
          {failed.map((channel) => (
            <ChannelFailure
              key={channel.id}
              channel={channel}
              onOpen={() => setOpenId(channel.id)}
            />
          ))}
        </div>
      )}
      <List label={t('channels.list')}>
        {[...inUse, ...others].map((channel) => (
          <ChannelRow
            key={channel.id}
            channel={channel}
            onOpen={() => setOpenId(channel.id)}
            onInvite={() => setInvitingId(channel.id)}
          />
        ))}
      </List>
      {invitingId && (
        <PairingCodeDialog channelId={invitingId} onClose={() => setInvitingId(undefined)} />
      )}
      {openId && <ChannelDialog channelId={openId} onClose={closeDialog} />}
    </>
  );
}
