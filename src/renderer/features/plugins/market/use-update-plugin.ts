import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { completeEnterpriseItem } from '#renderer/platform/market/enterprise-item.ts';
import { useIndustryCode } from '#renderer/platform/market/industry.ts';
import { compareVersions } from '#shared/extension-market/compare-versions.ts';
import type { UnifiedPlugin } from '#shared/plugins/plugin-records.ts';
import { useInstallEnterprisePlugin } from '../organisation/use-install-enterprise-plugin.ts';
import { useInstallMarketPlugin } from './use-install-plugin.ts';

/** Returns what the market that a plugin comes from offers now, and whether that is newer. */
export function useOfferedPlugin(plugin: UnifiedPlugin) {
  const { plugins, marketplace } = useRpc();
  const industryCode = useIndustryCode();
  const { marketPluginId, enterpriseSource, version } = plugin;
  const card = useQuery({
    ...plugins.getMarketPluginCard.queryOptions({ pluginId: marketPluginId ?? '', industryCode }),
    enabled: marketPluginId !== undefined && !enterpriseSource,
  }).data;
  const offered = useQuery({
    ...marketplace.getEnterprisePluginDetail.queryOptions({
      item: { id: enterpriseSource?.pluginId ?? '' },
    }),
    enabled: enterpriseSource !== undefined,
  }).data?.item;
  const item = offered && completeEnterpriseItem(offered, plugin.name);
  const isOutdated =
    item !== undefined &&
    item.version !== '' &&
    compareVersions(item.version, enterpriseSource?.marketVersion ?? version ?? '0') > 0;
  return { card, item, isNewer: card?.hasUpdate === true || isOutdated };
}

/** Returns whether the market that a plugin comes from has a newer version, and installs it. */
export function useUpdatePlugin(plugin: UnifiedPlugin) {
  const { plugins } = useRpc();
  const queryClient = useQueryClient();
  const { card, item, isNewer } = useOfferedPlugin(plugin);
  const market = useInstallMarketPlugin();
  const organisation = useInstallEnterprisePlugin();
  const onSuccess = (): void => {
    const queryKey = plugins.getPluginDocuments.queryKey({ folderName: plugin.folderName });
    void queryClient.invalidateQueries({ queryKey });
  };
  return {
    isAvailable: isNewer,
    isPending: market.install.isPending || organisation.install.isPending,
    start: (): void => {
      if (item) organisation.install.mutate({ item, operationKind: 'update' }, { onSuccess });
      else if (card) market.install.mutate(card, { onSuccess });
    },
    dialog: item ? organisation.dialog : market.dialog,
  };
}
