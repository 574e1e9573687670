import { useQueryClient, useSuspenseQuery } from '@tanstack/react-query';
import { useEffect } from 'react';
import { useFeatureFlags } from '#renderer/platform/configuration/feature-flags.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';

/** Returns the chat platforms that the user must not be offered. The account's switches can change them. */
export function useHiddenChannels(): ReadonlySet<string> {
  const { channels } = useRpc();
  const queryClient = useQueryClient();
  const { enableAllChannels, imChannelGates } = useFeatureFlags();
  const { data } = useSuspenseQuery(channels.getHiddenChannels.queryOptions());
  useEffect(() => {
    void queryClient.invalidateQueries(channels.getHiddenChannels.queryFilter());
  }, [queryClient, channels, enableAllChannels, imChannelGates.msteams]);
  return new Set(data);
}
