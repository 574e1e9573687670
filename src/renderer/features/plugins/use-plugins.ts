import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { showExtensionFailure } from '#renderer/platform/market/extension-failures.ts';
import { invalidateMarketQueries } from '#renderer/platform/market/market-queries.ts';
import type { UnifiedPlugin } from '#shared/plugins/plugin-records.ts';

const noPlugins: readonly UnifiedPlugin[] = [];

export function useInstalledPlugins(): readonly UnifiedPlugin[] {
  const { plugins } = useRpc();
  return useQuery(plugins.listInstalledUnified.queryOptions()).data ?? noPlugins;
}

/** Returns a function that loads the lists that show plugins again. */
export function useRefreshPlugins() {
  const rpc = useRpc();
  const queryClient = useQueryClient();
  return () => invalidateMarketQueries({ queryClient, rpc });
}

/** Returns a mutation that switches a plugin on or off. */
export function useSwitchPlugin({
  folderName,
  source,
}: Pick<UnifiedPlugin, 'folderName' | 'source'>) {
  const { plugins } = useRpc();
  return useMutation({
    meta: { showsFailure: true },
    mutationFn: (isOn: boolean) => plugins.toggle.mutate({ folderName, source, disabled: !isOn }),
    onError: (error) => showExtensionFailure(error, 'failure.unknown'),
    onSettled: useRefreshPlugins(),
  });
}

/** Returns a mutation that removes a plugin. `onRemoved` is called before the lists change. */
export function useRemovePlugin(
  { folderName, source }: Pick<UnifiedPlugin, 'folderName' | 'source'>,
  onRemoved: () => void,
) {
  const { plugins } = useRpc();
  return useMutation({
    meta: { showsFailure: true },
    mutationFn: () => plugins.uninstall.mutate({ folderName, source }),
    onSuccess: onRemoved,
    onError: (error) => showExtensionFailure(error, 'failure.unknown'),
    onSettled: useRefreshPlugins(),
  });
}
