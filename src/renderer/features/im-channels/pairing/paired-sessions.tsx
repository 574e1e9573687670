import { useMutation, useQuery, useQueryClient, useSuspenseQuery } from '@tanstack/react-query';
import { useEffect } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { usePageSession, useRpc } from '#renderer/platform/identity/page-context.ts';
import { channelMarkOf } from '#renderer/platform/im-channels/channel-marks.ts';
import { channelNameOf } from '#renderer/platform/im-channels/channel-names.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { PairingEntry } from '#shared/im-channels/pairing.ts';
import { IM_CHANNEL_EVENTS } from '#shared/tracking-events/im-channels.ts';
import { channelFailures } from '../channel-failures.ts';
import { useChannelTracking } from './use-channel-tracking.ts';

/** Lists the people and groups that the user has approved. */
export function PairedSessions() {
  const session = usePageSession();
  const { channels, channelPairing } = session.rpc;
  const { data: statuses } = useSuspenseQuery(channels.getAllStatuses.queryOptions());
  const { data: pairings = [], refetch } = useQuery({
    ...channelPairing.listPairings.queryOptions({}),
    // The answer loads the code of the channels, which a user without any does not need.
    enabled: Object.values(statuses).some(({ status }) => status !== 'unconfigured'),
    throwOnError: true,
  });
  useEffect(
    // Somebody can also pair with a code.
    () => session.onDesktopEvent('onPendingPairingUpdated', () => void refetch()),
    [session, refetch],
  );
  if (pairings.length === 0) return null;
  return (
    <List label={t('channels.pairedSessions.title')}>
      {pairings.map((pairing) => (
        <PairingRow key={pairing.id} pairing={pairing} />
      ))}
    </List>
  );
}

function PairingRow({ pairing }: { pairing: PairingEntry }) {
  const { id: pairingId, channelId, conversationType, subjectName: name } = pairing;
  const { channelPairing } = useRpc();
  const queryClient = useQueryClient();
  const track = useChannelTracking();
  const unpair = useMutation({
    ...channelPairing.unpair.mutationOptions(),
    meta: { showsFailure: true },
    async onSuccess({ success, error }) {
      await queryClient.invalidateQueries(channelPairing.listPairings.queryFilter());
      if (success) {
        toast.success(t('channels.pairedSessions.unpairSuccess'));
        track({
          event_type: IM_CHANNEL_EVENTS.PAIRING_UNBIND_SUCCESS,
          channel_id: channelId,
          source: 'settings',
        });
        return;
      }
      toast.error(error || t('channels.pairedSessions.unpairFailed'));
      track({
        event_type: IM_CHANNEL_EVENTS.PAIRING_UNBIND_FAILED,
        channel_id: channelId,
        result: 'failure',
        source: 'settings',
        error: error?.slice(0, 500) || 'success_false',
      });
    },
    onError: (error) => showErrorToast(error, channelFailures),
  });
  const ask = async (): Promise<void> => {
    const isAgreed = await confirm({
      title: t('channels.pairedSessions.unpair.title', { name }),
      text: t('channels.pairedSessions.unpair.text'),
      action: t('channels.pairedSessions.unpair'),
      isDangerous: true,
    });
    if (isAgreed) unpair.mutate({ pairingId });
  };
  const kind = conversationType === 'group' ? 'group' : 'person';
  return (
    <ListRow
      icon={channelMarkOf(channelId)}
      title={name}
      text={t(`channels.pairedSessions.${kind}`, { channel: channelNameOf(channelId) })}
    >
      <Button
        size="small"
        aria-label={t('channels.pairedSessions.unpairName', { name })}
        isBusy={unpair.isPending}
        onClick={() => void ask()}
      >
        {t('channels.pairedSessions.unpair')}
      </Button>
    </ListRow>
  );
}
