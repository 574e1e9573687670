import { disposeAll } from '#shared/async/disposable.ts';
import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { usePageSession } from '../identity/page-context.ts';

/** Reads the model list again when the server has sent a new one, or when a turn has found it out of date. */
export function useModelUpdates(): void {
  const session = usePageSession();
  const queryClient = useQueryClient();
  useEffect(() => {
    const reload = (): void => {
      void queryClient.invalidateQueries(session.rpc.agent.listModels.queryFilter());
    };
    const subscriptions = [
      session.onDesktopEvent('onModelCatalogRefreshed', reload),
      session.onDesktopEvent('onModelListRefreshRequested', reload),
      session.onDesktopEvent('onFeatureFlagsUpdated', (changed) => {
        if ('allowCustomModels' in changed) reload();
      }),
    ];
    return () => disposeAll(subscriptions);
  }, [session, queryClient]);
}
