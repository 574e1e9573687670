import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';

/** Returns the prefix of the keys under which the screens cache what the notebook service has answered. */
export function useNotebookKeys(): readonly unknown[] {
  return [...useRpc().knowledgeBase.list.queryKey(), 'notebooks'];
}

/** Runs a change and reloads the knowledge bases afterwards. */
export function useNotebookChange<Input = void>(change: (input: Input) => Promise<unknown>) {
  const { knowledgeBase } = useRpc();
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: change,
    meta: { showsFailure: true },
    onSettled: () => queryClient.invalidateQueries(knowledgeBase.list.queryFilter()),
  });
}
