import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useRpc } from '../identity/page-context.ts';

/** Returns a mutation that fetches the model list from the server and updates the cache. */
export function useRefreshModels() {
  const { agent, settings } = useRpc();
  const queryClient = useQueryClient();
  return useMutation({
    ...settings.refreshModels.mutationOptions(),
    onSuccess: (list) => {
      queryClient.setQueryData(agent.listModels.queryKey(), list);
    },
  });
}
