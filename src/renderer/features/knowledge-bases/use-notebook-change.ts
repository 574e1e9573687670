import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';

/** Returns the prefix of the keys under which the screens cache what the notebook service has answered. */
export function useNotebookKeys(): readonly unknown[] {
  return [...useRpc().knowledgeBase.list.queryKey(), 'notebooks'];
}

/** Runs a change and reloads the knowledge bases afterwards. The caller shows a failure, unless `showsFailure` is false. */
export function useNotebookChange<Input = void>(
  change: (input: Input) => Promise<unknown>,
  { showsFailure = true } = {},
) {
  const { knowledgeBase } = useRpc();
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: change,
    meta: { showsFailure },
    onSettled: () => queryClient.invalidateQueries(knowledgeBase.list.queryFilter()),
  });
}
