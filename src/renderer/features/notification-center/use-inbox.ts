import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { notificationCenterRevisionFlag } from '#shared/notification-center/flag.ts';

/** Returns the messages of the inbox, and follows their changes. */
export function useInbox() {
  const { notificationCenter: rpc } = useRpc();
  const queryClient = useQueryClient();
  const gateRevision = useFeatureFlag(notificationCenterRevisionFlag);
  useSubscription(
    rpc.onChanged,
    { gateRevision },
    { onData: () => void queryClient.invalidateQueries(rpc.summary.queryFilter()) },
  );
  return useQuery(rpc.summary.queryOptions());
}
