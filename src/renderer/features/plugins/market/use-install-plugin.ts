import { type InfiniteData, useMutation, useQueryClient } from '@tanstack/react-query';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { showExtensionFailure } from '#renderer/platform/market/extension-failures.ts';
import { useIndustryCode } from '#renderer/platform/market/industry.ts';
import { InstallTrace, outcomeOf } from '#renderer/platform/market/install-trace.ts';
import { useLocalized } from '#renderer/platform/market/localized.ts';
import { invalidateMarketQueries } from '#renderer/platform/market/market-queries.ts';
import { trackedError, useMarketTracking } from '#renderer/platform/market/tracking.ts';
import type {
  MarketPluginCard,
  MarketPluginPage,
} from '#shared/extension-market/plugin-records.ts';
import { MARKET_EVENTS } from '#shared/tracking-events/markets.ts';
import { usePluginInstallErrorNotice } from '../add/install-error-notice.tsx';
import { applyPluginInstallToMarketItem } from './apply-install.ts';

/** Installs or updates a plugin of the public market. `dialog` shows the details of a refused package. */
export function useInstallMarketPlugin() {
  const rpc = useRpc();
  const queryClient = useQueryClient();
  const industryCode = useIndustryCode();
  const track = useMarketTracking();
  const localized = useLocalized();
  const { showInstallError, dialog } = usePluginInstallErrorNotice();
  const install = useMutation({
    meta: { showsFailure: true },
    onMutate: ({ marketPluginId, hasUpdate }: MarketPluginCard) => {
      const action = hasUpdate ? 'update' : 'install';
      const trace = new InstallTrace({
        pluginId: marketPluginId,
        source: 'market',
        entry: 'plugins_page',
        action,
      });
      trace.startPhase('rpc_wait');
      return trace;
    },
    mutationFn: ({ marketPluginId, hasUpdate, folderName }: MarketPluginCard) =>
      rpc.plugins.installSelectedMarket.mutate({
        marketPluginId,
        industryCode,
        ...(hasUpdate && { targetFolderName: folderName }),
      }),
    onSuccess: async ({ folderName }, plugin, trace) => {
      trace.endPhase('rpc_wait', 'success');
      trace.addEvent('rpc_returned', 'success');
      const { marketPluginId, name, version: installedVersion, hasUpdate } = plugin;
      track({
        event_type: MARKET_EVENTS.INSTALL_SUCCESS,
        content_type: 'plugins',
        item_id: marketPluginId,
        item_name: name,
      });
      const title = localized(name, plugin.nameCn);
      toast.success(t(hasUpdate ? 'plugins.updated' : 'plugins.installed', { name: title }));
      queryClient.setQueriesData<InfiniteData<MarketPluginPage> | MarketPluginPage>(
        rpc.plugins.listMarketPaginated.queryFilter(),
        (list) =>
          list && 'pages' in list
            ? {
                ...list,
                pages: list.pages.map((page) => ({
                  ...page,
                  plugins: page.plugins.map((item) =>
                    applyPluginInstallToMarketItem(item, {
                      marketPluginId,
                      folderName,
                      installedVersion,
                    }),
                  ),
                })),
              }
            : list,
      );
      await invalidateMarketQueries({ queryClient, rpc }, trace);
      trace.finish('success');
    },
    onError: (error, plugin, trace) => {
      trace?.endPhase('rpc_wait', outcomeOf(error));
      trace?.finish(outcomeOf(error));
      track({
        event_type: MARKET_EVENTS.INSTALL_FAILED,
        result: 'failure',
        content_type: 'plugins',
        item_id: plugin.marketPluginId,
        item_name: plugin.name,
        error: trackedError(error),
      });
      if (!showInstallError(error)) {
        showExtensionFailure(error, 'skills.enterpriseMarket.installErrors.unknown');
      }
    },
  });
  return { install, dialog };
}
