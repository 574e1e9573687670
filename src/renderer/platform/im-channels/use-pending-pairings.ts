import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { usePageSession } from '../identity/page-context.ts';

/** Returns the senders and groups that wait for the user's approval. */
export function usePendingPairings(enabled = true) {
  const session = usePageSession();
  const queryClient = useQueryClient();
  const { chats, channelPairing } = session.rpc;
  // Only the second question loads the code of the channels.
  const { data: hasAny = false } = useQuery({
    ...chats.hasPendingPairings.queryOptions(),
    enabled,
  });
  const requests = useQuery({
    ...channelPairing.listPendingRequests.queryOptions({}),
    enabled: enabled && hasAny,
  });
  useEffect(
    () =>
      session.onDesktopEvent('onPendingPairingUpdated', () => {
        void queryClient.invalidateQueries(session.rpc.chats.hasPendingPairings.queryFilter());
        void queryClient.invalidateQueries(
          session.rpc.channelPairing.listPendingRequests.queryFilter(),
        );
      }),
    [session, queryClient],
  );
  return (enabled && hasAny && requests.data) || [];
}
