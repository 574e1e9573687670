import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useRpc } from '../identity/page-context.ts';

/** Asks the server for the list of models and shows it everywhere. */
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
