import { useQuery } from '@tanstack/react-query';
import { use, useMemo } from 'react';
import {
  PageSessionContext,
  useIdentityReading,
  usePageServices,
} from '#renderer/platform/identity/page-context.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import type { FeedbackRendererContext } from '#shared/diagnostics/feedback-timeline.ts';

const pollMs = 3000;

/** Returns the client for feedback, which can be given before sign-in too. */
export function useFeedbackRpc(): RpcApi {
  const { openRpc } = usePageServices();
  return use(PageSessionContext)?.rpc ?? openRpc;
}

/** Returns whether nobody else would receive feedback, because no address is set up for it. */
export function useStaysHere(): boolean {
  return useQuery(useFeedbackRpc().auth.feedbackStaysHere.queryOptions()).data === true;
}

/** Returns what tells the accounts of this page apart, or "loading". */
export function useFeedbackAccount(source: string): string {
  const reading = useIdentityReading();
  if (source === 'login') return 'login';
  if (reading.kind !== 'known') return 'loading';
  const { scope, pausedScope } = reading.account.localIdentity;
  return (scope ?? pausedScope)?.identityKey ?? 'anonymous';
}

/**
 * Follows the account and the service to which feedback goes now. `contextKey` is empty while they are not known. Without an
 * account key, those of the signed-in account are followed.
 */
export function useFeedbackDeliveryContext(accountKey?: string) {
  const query = useQuery({
    ...useFeedbackRpc().auth.feedbackDeliveryContext.queryOptions(
      accountKey === undefined ? {} : { accountKey },
    ),
    enabled: accountKey !== 'loading',
    retry: false,
    refetchInterval: pollMs,
    refetchIntervalInBackground: true,
  });
  const { data, isError } = query;
  const contextKey = isError ? '' : (data?.contextKey ?? '');
  const owner = accountKey ?? data?.accountKey ?? 'loading';
  const input = useMemo<FeedbackRendererContext>(
    () => ({ accountKey: owner, contextKey }),
    [owner, contextKey],
  );
  return { query, contextKey, input };
}
