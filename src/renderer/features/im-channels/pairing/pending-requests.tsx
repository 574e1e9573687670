import { useMutation, useQueryClient } from '@tanstack/react-query';
import { Button } from '#renderer/platform/design/button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { channelMarkOf } from '#renderer/platform/im-channels/channel-marks.ts';
import { channelNameOf } from '#renderer/platform/im-channels/channel-names.ts';
import { usePendingPairings } from '#renderer/platform/im-channels/use-pending-pairings.ts';
import { withLabel } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { PairingRequestEntry } from '#shared/im-channels/pairing.ts';
import { IM_CHANNEL_EVENTS } from '#shared/tracking-events/im-channels.ts';
import { channelFailures } from '../channel-failures.ts';
import { useChannelTracking } from './use-channel-tracking.ts';
import { useDecidedRequestFocus } from './use-decided-request-focus.ts';

/** Lists who has written to the agent and waits for the user's approval. */
export function PendingRequests() {
  const requests = usePendingPairings() ?? [];
  if (requests.length === 0) return null;
  return (
    <div className="mb-8">
      <List label={t('channels.pendingPairing.title')}>
        {requests.map((request) => (
          <RequestRow key={request.requestId} request={request} />
        ))}
      </List>
      <p className="-mt-6 text-small text-muted">{t('channels.pendingPairing.text')}</p>
    </div>
  );
}

function RequestRow({ request }: { request: PairingRequestEntry }) {
  const { channelId, conversationType, conversationName: name } = request;
  const { senderName, messageContent } = request;
  const { channelPairing } = useRpc();
  const queryClient = useQueryClient();
  const track = useChannelTracking();
  const row = useDecidedRequestFocus();
  const refresh = async (): Promise<void> => {
    await queryClient.invalidateQueries(channelPairing.listPendingRequests.queryFilter());
    await queryClient.invalidateQueries(channelPairing.listPairings.queryFilter());
  };
  const common = {
    meta: { showsFailure: true },
    async onError(error: unknown) {
      showErrorToast(error, channelFailures);
      await refresh();
    },
  };
  const approve = useMutation({
    ...channelPairing.approve.mutationOptions(),
    ...common,
    async onSuccess() {
      await refresh();
      toast.success(t('channels.pendingPairing.approveSuccess'));
      const duration = Date.now() - request.requestTimestamp;
      track({
        event_type: IM_CHANNEL_EVENTS.PAIRING_APPROVAL_APPROVED,
        channel_id: channelId,
        conversation_type: conversationType,
        source: 'settings',
        ...(Number.isFinite(duration) && { approval_duration_ms: duration }),
      });
    },
  });
  const ignore = useMutation({
    ...channelPairing.ignore.mutationOptions(),
    ...common,
    onSuccess: refresh,
  });
  const { bindingKey, requestId, requestRevision } = request;
  const decision = { channelId, bindingKey, requestId, requestRevision };
  const isGroup = conversationType === 'group';
  return (
    <ListRow
      ref={row}
      icon={channelMarkOf(channelId)}
      title={t(isGroup ? 'channels.pendingPairing.group' : 'channels.pendingPairing.direct', {
        name,
        channel: channelNameOf(channelId),
      })}
      text={isGroup && senderName ? withLabel(senderName, messageContent) : messageContent}
    >
      <span className="flex shrink-0 gap-2">
        <Button
          size="small"
          aria-label={t('channels.pendingPairing.ignoreName', { name })}
          isBusy={ignore.isPending}
          onClick={() => ignore.mutate(decision)}
        >
          {t('channels.pendingPairing.ignore')}
        </Button>
        <Button
          kind="primary"
          size="small"
          aria-label={t('channels.pendingPairing.approveName', { name })}
          isBusy={approve.isPending}
          onClick={() => approve.mutate(decision)}
        >
          {t('channels.pendingPairing.approve')}
        </Button>
      </span>
    </ListRow>
  );
}
