import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import {
  defaultFeatureFlags,
  type FeatureFlag,
  type FeatureFlags,
  readFeatureFlag,
} from '#shared/feature-flags.ts';
import { usePageSession } from '../identity/page-context.ts';

/** Returns a switch of the signed-in identity, and renders again when the server changes it. */
export function useFeatureFlag<Name extends keyof FeatureFlags>(flag: Name): FeatureFlags[Name];
export function useFeatureFlag<Value>(flag: FeatureFlag<Value>): Value;
export function useFeatureFlag(flag: keyof FeatureFlags | FeatureFlag<unknown>): unknown {
  return readFeatureFlag(useFeatureFlags(), flag);
}

/** Works like `useFeatureFlag`, for a caller that needs several switches. */
export function useFeatureFlags(): FeatureFlags {
  const session = usePageSession();
  const queryClient = useQueryClient();
  useEffect(() => {
    const filter = session.rpc.settings.getFeatureFlags.queryFilter();
    return session.onDesktopEvent('onFeatureFlagsUpdated', (changed) => {
      queryClient.setQueriesData<FeatureFlags>(
        filter,
        (flags) => flags && { ...flags, ...changed },
      );
      // A reply that is still under way may be older than this event.
      if (queryClient.isFetching(filter) > 0) {
        void queryClient.cancelQueries(filter).then(() => queryClient.refetchQueries(filter));
      }
    });
  }, [session, queryClient]);
  const { data = defaultFeatureFlags } = useQuery({
    ...session.rpc.settings.getFeatureFlags.queryOptions(),
    // Changes are missed while no component listens.
    refetchOnMount: 'always',
  });
  return data;
}
