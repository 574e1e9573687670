import { useQuery } from '@tanstack/react-query';
import { Puzzle } from 'lucide-react';
import { useState } from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { allCategories, CategoryFilter } from '#renderer/platform/market/category-filter.tsx';
import { extensionFailures } from '#renderer/platform/market/extension-failures.ts';
import { NoMatch } from '#renderer/platform/market/extension-screen.tsx';
import { useIndustryCode } from '#renderer/platform/market/industry.ts';
import { InstallButton, installStateOf } from '#renderer/platform/market/install-button.tsx';
import { useLocalized } from '#renderer/platform/market/localized.ts';
import { MarketCard } from '#renderer/platform/market/market-card.tsx';
import { MarketGrid } from '#renderer/platform/market/market-grid.tsx';
import { useMarketPages } from '#renderer/platform/market/market-pages.ts';
import { SkillMarketEmptyState } from '#renderer/platform/market/market-states.tsx';
import { useSettledText } from '#renderer/platform/market/use-settled-text.ts';
import type { MarketPluginCard } from '#shared/extension-market/plugin-records.ts';
import { useInstallMarketPlugin } from './use-install-plugin.ts';

const pageSize = 30;

interface PluginMarketProps {
  search: string;
  onOpen: (id: string) => void;
}

/** Shows the public market's plugins, by category. */
export function PluginMarket({ search, onOpen }: PluginMarketProps) {
  const { plugins } = useRpc();
  const industryCode = useIndustryCode();
  const { data: categories } = useQuery(
    plugins.listMarketCategories.queryOptions({ industryCode }),
  );
  const [selected, setSelected] = useState({ industryCode, category: allCategories });
  const category = selected.industryCode === industryCode ? selected.category : allCategories;
  const input = {
    keyword: useSettledText(search),
    category: category || undefined,
    industryCode,
    pageSize,
  };
  const list = useMarketPages({
    queryKey: plugins.listMarketPaginated.queryKey(input),
    load: (page, signal) => plugins.listMarketPaginated.query({ ...input, page }, { signal }),
  });
  const isFiltered = input.keyword !== undefined || category !== allCategories;
  return (
    <>
      <CategoryFilter
        categories={categories}
        value={category}
        onChange={(next) => setSelected({ industryCode, category: next })}
      />
      <MarketGrid
        label={t('plugins.marketTab')}
        list={list}
        failureTexts={extensionFailures}
        empty={
          isFiltered ? (
            <NoMatch kind="plugins" />
          ) : (
            <SkillMarketEmptyState
              useStandardEnterpriseEmptyState={false}
              title={t('plugins.market.empty')}
            />
          )
        }
      >
        {(list.data?.pages ?? [])
          .flatMap((page) => page.plugins)
          .map((plugin) => (
            <PluginCard
              key={plugin.marketPluginId}
              plugin={plugin}
              onOpen={() => onOpen(plugin.marketPluginId)}
            />
          ))}
      </MarketGrid>
    </>
  );
}

function PluginCard({ plugin, onOpen }: { plugin: MarketPluginCard; onOpen: () => void }) {
  const localized = useLocalized();
  return (
    <MarketCard
      title={localized(plugin.name, plugin.nameCn)}
      text={localized(plugin.description, plugin.descriptionCn)}
      icon={Puzzle}
      iconUrl={plugin.iconUrl}
      badge={plugin.author}
      onOpen={onOpen}
    >
      <MarketPluginButton plugin={plugin} />
    </MarketCard>
  );
}

/** Installs or updates a plugin of the public market. */
export function MarketPluginButton({
  plugin,
  isPrimary,
}: {
  plugin: MarketPluginCard;
  isPrimary?: boolean;
}) {
  const localized = useLocalized();
  const { install, dialog } = useInstallMarketPlugin();
  return (
    <>
      <InstallButton
        name={localized(plugin.name, plugin.nameCn)}
        isPrimary={isPrimary}
        state={install.isPending ? 'installing' : installStateOf(plugin)}
        onInstall={() => install.mutate(plugin)}
      />
      {dialog}
    </>
  );
}
