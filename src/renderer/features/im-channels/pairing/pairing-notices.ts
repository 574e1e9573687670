import { useEffect, useRef } from 'react';
import { toast } from '#renderer/platform/design/toast.tsx';
import { channelNameOf } from '#renderer/platform/im-channels/channel-names.ts';
import { usePendingPairings } from '#renderer/platform/im-channels/use-pending-pairings.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';

/** Tells the user when somebody new asks to write to the agent. */
export function PairingNotices(): null {
  const requests = usePendingPairings();
  const known = useRef<ReadonlySet<string>>(undefined);
  useEffect(() => {
    if (!requests) return;
    const before = known.current;
    known.current = new Set(requests.map(({ requestId }) => requestId));
    const page = mainNavigation.getCurrent();
    // Those who already waited at the start are counted in the sidebar.
    if (!before || (page.type === 'settings' && page.page === 'im-channels')) return;
    for (const { requestId, conversationName: name, channelId } of requests) {
      if (before.has(requestId)) continue;
      toast(t('channels.newRequest', { name }), {
        id: requestId,
        description: channelNameOf(channelId),
        action: {
          label: t('channels.newRequest.review'),
          onClick: () => mainNavigation.navigate({ type: 'settings', page: 'im-channels' }),
        },
      });
    }
  }, [requests]);
  return null;
}
