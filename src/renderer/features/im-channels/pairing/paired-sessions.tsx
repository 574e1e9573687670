import { useMutation, useQuery, useQueryClient, useSuspenseQuery } from '@tanstack/react-query';
import { useEffect } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { usePageSession, useRpc } from '#renderer/platform/identity/page-context.ts';
import { channelMarkOf } from '#renderer/platform/im-channels/channel-marks.ts';
import { channelNameOf } from '#renderer/platform/im-channels/channel-names.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { showLine } from '#shared/chat-session/show-approval.ts';
import type { PairingEntry } from '#shared/im-channels/pairing.ts';
import { IM_CHANNEL_EVENTS } from '#shared/tracking-events/im-channels.ts';
import { channelFailures } from '../channel-failures.ts';
import { useChannelTracking } from './use-channel-tracking.ts';

/** Lists who may write to the agent. The user says which of the accounts are their own. */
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
  const known = new Set(pairings.filter((it) => it.isOwnAccount).map((it) => it.channelId));
  const maySeemGuest = pairings.some(
    ({ channelId, conversationType }) => conversationType !== 'group' && !known.has(channelId),
  );
  return (
    <div className="mb-8">
      {maySeemGuest && <Notice tone="info">{t('channels.pairedSessions.unmarked')}</Notice>}
      <List label={t('channels.pairedSessions.title')}>
        {pairings.map((pairing) => (
          <PairingRow key={pairing.id} pairing={pairing} />
        ))}
      </List>
      <p className="-mt-6 text-small text-muted">{t('channels.pairedSessions.text')}</p>
    </div>
  );
}

function PairingRow({ pairing }: { pairing: PairingEntry }) {
  const { id: pairingId, channelId, conversationType, subjectName: name } = pairing;
  const { isPaired, isOwnAccount } = pairing;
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
  const isPerson = conversationType !== 'group';
  const kind = isOwnAccount ? 'own' : isPerson ? 'person' : 'group';
  return (
    <ListRow
      icon={channelMarkOf(channelId)}
      title={name}
      text={t(`channels.pairedSessions.${kind}`, { channel: channelNameOf(channelId) })}
    >
      <span className="flex shrink-0 gap-2">
        {isPerson && <OwnAccountButton person={pairing} />}
        {isPaired && (
          <Button
            size="small"
            aria-label={t('channels.pairedSessions.unpairName', { name })}
            isBusy={unpair.isPending}
            onClick={() => void ask()}
          >
            {t('channels.pairedSessions.unpair')}
          </Button>
        )}
      </span>
    </ListRow>
  );
}

/** Marks the account as the user's own, after a question, because its messages then have all of the user's rights. */
function OwnAccountButton({ person }: { person: PairingEntry }) {
  const { channelId, bindingKey, subjectName: name, latestWords, isOwnAccount } = person;
  const { channelPairing } = useRpc();
  const queryClient = useQueryClient();
  const change = useMutation({
    ...channelPairing.setOwnAccount.mutationOptions(),
    onSuccess: () => queryClient.invalidateQueries(channelPairing.listPairings.queryFilter()),
  });
  const toggle = async (): Promise<void> => {
    const words =
      latestWords && t('channels.pairedSessions.markOwn.words', { words: showLine(latestWords) });
    const isAgreed =
      isOwnAccount ||
      (await confirm({
        title: t('channels.pairedSessions.markOwn.title', { name: showLine(name) }),
        text: [words, t('channels.pairedSessions.markOwn.text')].filter(Boolean).join('\n\n'),
        action: t('channels.pairedSessions.markOwn'),
      }));
    if (isAgreed) change.mutate({ channelId, bindingKey, isOwn: !isOwnAccount });
  };
  const action = isOwnAccount ? 'unmarkOwn' : 'markOwn';
  return (
    <Button
      size="small"
      aria-label={t(`channels.pairedSessions.${action}Name`, { name })}
      isBusy={change.isPending}
      onClick={() => void toggle()}
    >
      {t(`channels.pairedSessions.${action}`)}
    </Button>
  );
}
