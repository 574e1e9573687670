import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import type { PairingRequestEntry } from '#shared/im-channels/pairing.ts';
import { usePageSession } from '../identity/page-context.ts';

const nobody: readonly PairingRequestEntry[] = [];

/** Returns the senders and groups that wait for the user's approval, or undefined until that is known. */
export function usePendingPairings(enabled = true): readonly PairingRequestEntry[] | undefined {
  const session = usePageSession();
  const queryClient = useQueryClient();
  const { chats, channelPairing } = session.rpc;
  // Only the second question loads the code of the channels.
  const { data: hasAny } = useQuery({
    ...chats.hasPendingPairings.queryOptions(),
    enabled,
  });
  const requests = useQuery({
    ...channelPairing.listPendingRequests.queryOptions({}),
    enabled: enabled && hasAny === true,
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
  return enabled && hasAny !== false ? requests.data : nobody;
}
