import { useMutation, useQueryClient, useSuspenseQuery } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';

/** Returns the stored settings and their mutation, whose failure the query client shows as a toast. */
export function useSecuritySettings() {
  const { security } = useRpc();
  const queryClient = useQueryClient();
  return {
    settings: useSuspenseQuery(security.getSettings.queryOptions()).data,
    update: useMutation({
      ...security.updateSettings.mutationOptions(),
      onSettled: () => queryClient.invalidateQueries(security.getSettings.queryFilter()),
    }),
  };
}
