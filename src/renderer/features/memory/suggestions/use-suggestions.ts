import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import type { SkillSuggestion } from '#shared/memory/awareness-records.ts';

const maxShown = 50;

/** Returns the suggestions that wait for the user or are being carried out, newest first. */
export function useOpenSuggestions(): {
  suggestions: SkillSuggestion[] | undefined;
  pendingCount: number;
} {
  const { awareness } = useRpc();
  const { data } = useQuery(
    awareness.getSkillSuggestions.queryOptions({
      status: ['pending', 'evolving'],
      limit: maxShown,
    }),
  );
  const suggestions = data?.suggestions;
  const pendingCount = suggestions?.filter(({ status }) => status === 'pending').length ?? 0;
  return { suggestions, pendingCount };
}

/** Removes the suggestions whose skills have been written from the list. */
export function useFinishedSuggestions(suggestions: readonly SkillSuggestion[]): void {
  const { awareness } = useRpc();
  const queryClient = useQueryClient();
  const evolving = suggestions.filter(({ status }) => status === 'evolving').map(({ id }) => id);
  const check = useMutation({
    ...awareness.checkSkillEvolutionOutcomes.mutationOptions(),
    onSuccess: ({ evolved }) =>
      evolved > 0
        ? queryClient.invalidateQueries(awareness.getSkillSuggestions.queryFilter())
        : undefined,
  });
  const start = useEffectEvent(() => check.mutate({ suggestionIds: evolving }));
  const key = evolving.join();
  useEffect(() => {
    if (key !== '') start();
  }, [key]);
}
