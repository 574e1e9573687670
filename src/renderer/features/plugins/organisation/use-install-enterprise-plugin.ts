import { useMutation, useQueryClient } from '@tanstack/react-query';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { usePresentEnterpriseItem } from '#renderer/platform/market/enterprise-item.ts';
import { showExtensionFailure } from '#renderer/platform/market/extension-failures.ts';
import { InstallTrace, outcomeOf } from '#renderer/platform/market/install-trace.ts';
import { invalidateMarketQueries } from '#renderer/platform/market/market-queries.ts';
import { mapShareDownloadError } from '#renderer/platform/market/share-download-errors.ts';
import { trackedError, useMarketTracking } from '#renderer/platform/market/tracking.ts';
import type { EnterpriseMarketItem } from '#shared/skills/enterprise-market.ts';
import { MARKET_EVENTS } from '#shared/tracking-events/markets.ts';
import { usePluginInstallErrorNotice } from '../add/install-error-notice.tsx';

interface EnterpriseInstall {
  item: EnterpriseMarketItem;
  operationKind: 'install' | 'update';
}

/** Installs or updates a plugin of the organisation's market. `dialog` shows the details of a refused package. */
export function useInstallEnterprisePlugin() {
  const rpc = useRpc();
  const queryClient = useQueryClient();
  const track = useMarketTracking();
  const present = usePresentEnterpriseItem();
  const { showInstallError, dialog } = usePluginInstallErrorNotice();
  const describe = ({ item }: EnterpriseInstall) => ({
    content_type: 'plugins',
    item_id: item.id,
    item_name: item.name,
    collection_id: item.collectionId,
  });
  const install = useMutation({
    meta: { showsFailure: true },
    onMutate: ({ item, operationKind }: EnterpriseInstall) => {
      const trace = new InstallTrace({
        pluginId: item.id,
        source: 'enterprise',
        entry: 'plugins_page',
        action: operationKind,
      });
      trace.startPhase('rpc_wait');
      return trace;
    },
    mutationFn: ({ item: { id, name }, operationKind }: EnterpriseInstall) =>
      rpc.marketplace.installEnterprisePlugin.mutate({ item: { id, name }, operationKind }),
    onSuccess: async (_result, request, trace) => {
      trace.endPhase('rpc_wait', 'success');
      trace.addEvent('rpc_returned', 'success');
      track({ event_type: MARKET_EVENTS.INSTALL_SUCCESS, ...describe(request) });
      const isUpdate = request.operationKind === 'update';
      const name = present(request.item).title;
      toast.success(t(isUpdate ? 'plugins.updated' : 'plugins.installed', { name }));
      await invalidateMarketQueries(
        { queryClient, rpc },
        trace,
        'Enterprise plugin installed but state refresh failed',
      );
      trace.finish('success');
    },
    onError: (error, request, trace) => {
      trace?.endPhase('rpc_wait', outcomeOf(error));
      trace?.finish(outcomeOf(error));
      const failure = { result: 'failure', error: trackedError(error) };
      track({ event_type: MARKET_EVENTS.INSTALL_FAILED, ...describe(request), ...failure });
      if (!showInstallError(error)) {
        const kind = mapShareDownloadError(error);
        showExtensionFailure(error, `skills.enterpriseMarket.installErrors.${kind}`);
      }
    },
  });
  return { install, dialog };
}
