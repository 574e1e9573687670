import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { useDeskComponentDownload } from '#renderer/platform/app-targets/workbench-download.ts';
import { workbenchFailures } from '#renderer/platform/app-targets/workbench-failures.ts';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { readFailureCode } from '#renderer/platform/rpc/error-classifiers.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import type { WorkbenchInstallProgress } from '#shared/workbenches/records.ts';
import type { MarketRow } from './market-rows.ts';

const showFailure = (error: unknown): void => {
  // The user knows what they have cancelled.
  if (readFailureCode(error) === 'VADAVOR_DOWNLOAD_CANCELLED') return;
  showErrorToast(error, workbenchFailures);
};

/** Loads what is installed and what is on offer, and follows both. */
export function useWorkbenches() {
  const { workbenches } = useRpc();
  const queryClient = useQueryClient();
  const [operations, setOperations] = useState<ReadonlyMap<string, WorkbenchInstallProgress>>(
    new Map(),
  );
  const refresh = (): void => {
    for (const query of [workbenches.getAll, workbenches.getUpdates]) {
      void queryClient.invalidateQueries(query.queryFilter());
    }
  };
  useSubscription(workbenches.onChanged, undefined, { onData: refresh });
  useSubscription(workbenches.onUpdatesChanged, undefined, { onData: refresh });
  // An installation goes on while the user looks at another page.
  useSubscription(workbenches.onVadavorInstallProgress, undefined, {
    onData(event: WorkbenchInstallProgress) {
      setOperations((now) => {
        const next = new Map(now);
        if (event.status === 'running') next.set(event.vadavorId, event);
        else next.delete(event.vadavorId);
        return next;
      });
    },
  });
  return {
    installed: useQuery(workbenches.getAll.queryOptions({ waitForDiscovery: true })),
    offers: useQuery(workbenches.queryMarket.queryOptions({})),
    updates: useQuery(workbenches.getUpdates.queryOptions()),
    operations,
  };
}

/** Installs or updates what the market offers. */
export function useInstallWorkbench(name: string) {
  const download = useDeskComponentDownload();
  const { workbenches } = useRpc();
  const installation = useMutation({
    meta: { showsFailure: true },
    mutationFn: ({ remote }: MarketRow) => download(remote),
    onSuccess: (_done, { canUpdate }) =>
      toast.success(
        t(canUpdate ? 'workbenchMarket.updatedNow' : 'workbenchMarket.installedNow', { name }),
      ),
    onError: showFailure,
  });
  const cancellation = useMutation({
    ...workbenches.cancelVadavorInstallDownload.mutationOptions(),
    meta: { showsFailure: true },
    onError: showFailure,
  });
  return { installation, cancellation };
}
