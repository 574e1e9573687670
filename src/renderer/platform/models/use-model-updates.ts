import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { usePageSession } from '../identity/page-context.ts';

/** For whatever shows the list of models: it is read again when the server has sent a new one. */
export function useModelUpdates(): void {
  const session = usePageSession();
  const queryClient = useQueryClient();
  useEffect(
    () =>
      session.onDesktopEvent('onModelCatalogRefreshed', () => {
        void queryClient.invalidateQueries(session.rpc.agent.listModels.queryFilter());
      }),
    [session, queryClient],
  );
}
