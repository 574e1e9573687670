import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { readFailureCode } from '#renderer/platform/rpc/error-classifiers.ts';
import { WalletAccess } from './wallet-access.ts';

/** Reads the token plan's status and changes its link to the account. */
export function useTokenPlanBinding({ enabled }: { enabled: boolean }) {
  const rpc = useRpc();
  const queryClient = useQueryClient();
  const status = useQuery({ ...rpc.auth.getTokenPlan.queryOptions(), enabled });
  const change = useMutation({
    ...rpc.auth.setTokenPlanBound.mutationOptions(),
    meta: { showsFailure: true },
    onSuccess(changed) {
      queryClient.setQueryData(rpc.auth.getTokenPlan.queryKey(), changed);
      void queryClient.invalidateQueries(rpc.auth.getUsage.queryFilter());
    },
  });
  const denial = [status.error, change.error].find(
    (error) => readFailureCode(error) === 'FORBIDDEN',
  );
  useEffect(() => {
    if (denial) WalletAccess(queryClient, rpc.auth.getTokenPlan.queryKey(), denial);
  }, [denial, queryClient, rpc]);
  return { status, change };
}
