import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import type { Dispose } from '#shared/async/disposable.ts';

interface MigrationStatus {
  status: 'pending' | 'running' | 'done';
  progress?: number;
}

interface MigrationSource {
  getStatus: () => Promise<MigrationStatus>;
  onStatusChanged: (listener: (change: MigrationStatus) => void) => Dispose;
}

const queryKey = ['migration-status'];

/** Follows the migration of local data, and reloads what the page shows when it ends. `source` must be stable. */
export function useMigrationStatus(source: MigrationSource) {
  const queryClient = useQueryClient();
  // Without an answer the page would wait for ever, so a failed query is repeated.
  const query = { queryKey, queryFn: source.getStatus, staleTime: Infinity, retry: true };
  const { status = 'pending', progress } = useQuery(query).data ?? {};
  useEffect(
    () =>
      source.onStatusChanged((change) => {
        // An answer that is still under way is older than this event.
        void queryClient.cancelQueries({ queryKey }, { revert: false });
        queryClient.setQueryData<MigrationStatus>(queryKey, (known) => ({
          status: change.status,
          progress: change.progress ?? known?.progress,
        }));
        if (change.status === 'done') void queryClient.invalidateQueries();
      }),
    [source, queryClient],
  );
  return { status, progress, isMigrating: status !== 'done' };
}
