import { useMutation, useQueryClient } from '@tanstack/react-query';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { usePresentEnterpriseItem } from '#renderer/platform/market/enterprise-item.ts';
import { showExtensionFailure } from '#renderer/platform/market/extension-failures.ts';
import { trackedError, useMarketTracking } from '#renderer/platform/market/tracking.ts';
import { isCancelled } from '#renderer/platform/rpc/error-classifiers.ts';
import type { EnterpriseMarketItem } from '#shared/skills/enterprise-market.ts';
import { MARKET_EVENTS, SKILL_SCREEN_EVENTS } from '#shared/tracking-events/markets.ts';
import { mapShareDownloadError } from '#renderer/platform/market/share-download-errors.ts';

interface EnterpriseInstall {
  item: EnterpriseMarketItem;
}

/** Returns a mutation that installs or updates a skill of the organisation's market. */
export function useInstallEnterpriseSkill() {
  const { marketplace, skills } = useRpc();
  const queryClient = useQueryClient();
  const track = useMarketTracking();
  const present = usePresentEnterpriseItem();
  const describe = ({ item }: EnterpriseInstall) => ({
    content_type: 'skills',
    item_id: item.id,
    item_name: item.name,
    collection_id: item.collectionId,
  });
  return useMutation({
    meta: { showsFailure: true },
    mutationFn: ({ item: { id, name } }: EnterpriseInstall) =>
      marketplace.installEnterpriseSkill.mutate({ item: { id, name } }),
    onSuccess: (_result, install) => {
      // The installation is done, whether or not the lists load.
      const bootstrap = marketplace.enterpriseBootstrap.queryKey({ contentType: 'skills' });
      void queryClient.invalidateQueries({ queryKey: bootstrap });
      for (const list of [
        marketplace.listEnterpriseMarkets,
        skills.list,
        skills.listOrdinary,
        skills.listEnabled,
        skills.checkVersions,
        skills.getSkillDetail,
      ]) {
        void queryClient.invalidateQueries(list.queryFilter());
      }
      toast.success(t('skills.installed', { name: present(install.item).title }));
      track({ event_type: MARKET_EVENTS.INSTALL_SUCCESS, ...describe(install) });
    },
    onError: (error, install) => {
      const failure = { result: 'failure', error: trackedError(error) };
      track({ event_type: MARKET_EVENTS.INSTALL_FAILED, ...describe(install), ...failure });
      track({
        event_type: SKILL_SCREEN_EVENTS.INSTALL_FAILED,
        source: 'enterprise_market',
        skill_name: install.item.name,
        ...failure,
      });
      if (isCancelled(error)) return;
      const kind = mapShareDownloadError(error);
      showExtensionFailure(error, `skills.enterpriseMarket.installErrors.${kind}`);
    },
  });
}
