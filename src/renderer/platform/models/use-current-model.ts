import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { listSelectableModels } from '#shared/models/model-list.ts';
import { usePageSession } from '../identity/page-context.ts';
import { useModelUpdates } from './use-model-updates.ts';

/** Returns the available models and the one that answers: `modelKey`, the user's default, or the first. */
export function useCurrentModel(modelKey: string | undefined) {
  const { agent, settings } = usePageSession().rpc;
  const preferred = useQuery(settings.getModelPreference.queryOptions()).data?.modelLevel;
  const { data, isPending } = useQuery(agent.listModels.queryOptions());
  const models = listSelectableModels(data);
  useModelUpdates();
  const current = models.find(({ key }) => key === (modelKey ?? preferred)) ?? models[0];
  return { models, current, isPending, isPractice: current?.modelProvider === 'practice' };
}

/**
 * Reloads the models on mount, when the window gets the focus and after each turn, because a model can be
 * connected or removed outside the application.
 */
export function useWatchModels(): void {
  const session = usePageSession();
  const queryClient = useQueryClient();
  useEffect(() => {
    const { agent, settings } = session.rpc;
    const refresh = (): void => {
      settings.refreshModels.mutate().then(
        (list) => queryClient.setQueryData(agent.listModels.queryKey(), list),
        // The user did not ask for this refresh, so a failure just keeps the known list.
        () => {},
      );
      // Another window can have chosen another default, which the next task then uses.
      const preference = settings.getModelPreference.queryFilter();
      void queryClient.invalidateQueries(preference, { cancelRefetch: false });
    };
    refresh();
    window.addEventListener('focus', refresh);
    const unsubscribe = session.onDesktopEvent('onChatStreamComplete', refresh);
    return () => {
      window.removeEventListener('focus', refresh);
      unsubscribe();
    };
  }, [session, queryClient]);
}
