import { Building2 } from 'lucide-react';
import { t } from '#renderer/platform/locale/t.ts';
import { usePresentEnterpriseItem } from '#renderer/platform/market/enterprise-item.ts';
import { extensionFailures } from '#renderer/platform/market/extension-failures.ts';
import { InstallButton } from '#renderer/platform/market/install-button.tsx';
import { MarketCard } from '#renderer/platform/market/market-card.tsx';
import { MarketChips } from '#renderer/platform/market/market-chips.tsx';
import { MarketGrid } from '#renderer/platform/market/market-grid.tsx';
import { SkillMarketEmptyState } from '#renderer/platform/market/market-states.tsx';
import {
  useEnterpriseMarkets,
  useStandardEnterpriseEmptyState,
} from '#renderer/platform/market/use-enterprise-markets.ts';
import { compareVersions } from '#shared/extension-market/compare-versions.ts';
import type { EnterpriseMarketItem } from '#shared/skills/enterprise-market.ts';
import { describeContents } from '../detail/describe-contents.ts';
import { useInstalledPlugins } from '../use-plugins.ts';
import { useInstallEnterprisePlugin } from './use-install-enterprise-plugin.ts';

interface EnterprisePluginsProps {
  search: string;
  onOpen: (id: string) => void;
}

/** Shows the plugins that the user's organisation offers. */
export function EnterprisePlugins({ search, onOpen }: EnterprisePluginsProps) {
  const stateOf = useEnterprisePluginState();
  const { list, switcher, items, isFiltered } = useEnterpriseMarkets({
    contentType: 'plugins',
    search,
    hasUpdate: (item) => stateOf(item) === 'update',
  });
  const isStandard = useStandardEnterpriseEmptyState('plugins');
  const present = usePresentEnterpriseItem();
  return (
    <>
      {switcher && <MarketChips switcher={switcher} />}
      <MarketGrid
        label={t('plugins.enterpriseTab')}
        list={list}
        failureTexts={extensionFailures}
        empty={
          <SkillMarketEmptyState
            useStandardEnterpriseEmptyState={isStandard || isFiltered}
            title={t(isFiltered ? 'market.noMatch' : 'plugins.market.empty')}
          />
        }
      >
        {items.map((item) => {
          const { skill, command, connector } = item.contains ?? {};
          return (
            <MarketCard
              key={item.id}
              {...present(item)}
              icon={Building2}
              iconUrl={item.iconUrl}
              badge={describeContents({
                skillCount: skill,
                commandCount: command,
                connectorCount: connector,
              })}
              onOpen={() => onOpen(item.id)}
            >
              <EnterprisePluginButton item={item} />
            </MarketCard>
          );
        })}
      </MarketGrid>
    </>
  );
}

/** Returns a function that compares an item of the organisation's market with the installed plugins. */
function useEnterprisePluginState() {
  const installed = useInstalledPlugins();
  return ({ id, version }: Pick<EnterpriseMarketItem, 'id' | 'version'>) => {
    const found = installed.find(({ enterpriseSource }) => enterpriseSource?.pluginId === id);
    if (!found) return 'available';
    const current = found.enterpriseSource?.marketVersion ?? found.version;
    const isOlder =
      version !== '' && current !== undefined && compareVersions(version, current) > 0;
    return isOlder ? 'update' : 'installed';
  };
}

/** Installs or updates a plugin of the organisation's market. */
export function EnterprisePluginButton({
  item,
  isPrimary,
}: {
  item: EnterpriseMarketItem;
  isPrimary?: boolean;
}) {
  const { install, dialog } = useInstallEnterprisePlugin();
  const present = usePresentEnterpriseItem();
  const state = useEnterprisePluginState()(item);
  const operationKind = state === 'update' ? 'update' : 'install';
  return (
    <>
      <InstallButton
        name={present(item).title}
        isPrimary={isPrimary}
        state={install.isPending ? 'installing' : state}
        onInstall={() => install.mutate({ item, operationKind })}
      />
      {dialog}
    </>
  );
}
