import { useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { Puzzle } from 'lucide-react';
import { useState } from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { CategoryBar } from '#renderer/platform/market/category-bar.tsx';
import { describeCategory } from '#renderer/platform/market/category-label.ts';
import { extensionFailures } from '#renderer/platform/market/extension-failures.ts';
import { useIndustryCode } from '#renderer/platform/market/industry.ts';
import { InstallButton } from '#renderer/platform/market/install-button.tsx';
import { useLocalized } from '#renderer/platform/market/localized.ts';
import { MarketCard } from '#renderer/platform/market/market-card.tsx';
import { MarketGrid } from '#renderer/platform/market/market-grid.tsx';
import { useMarketPages } from '#renderer/platform/market/market-pages.ts';
import { SkillMarketEmptyState } from '#renderer/platform/market/market-states.tsx';
import { useSettledText } from '#renderer/platform/market/use-settled-text.ts';
import type { MarketPluginCard } from '#shared/extension-market/plugin-records.ts';
import { useInstallMarketPlugin } from './use-install-plugin.ts';

const pageSize = 30;
const allCategories = '';

interface PluginMarketProps {
  search: string;
  onOpen: (id: string) => void;
}

/** Shows the public market's plugins, by category. */
export function PluginMarket({ search, onOpen }: PluginMarketProps) {
  const { plugins } = useRpc();
  const language = useAtomValue(languageAtom);
  const industryCode = useIndustryCode();
  const categoryList = useQuery(plugins.listMarketCategories.queryOptions({ industryCode })).data;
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
  const offered = categoryList?.filter(({ itemCount }) => itemCount !== 0) ?? [];
  const categories = offered.map((entry) => ({
    id: entry.code,
    label: describeCategory(entry, language),
  }));
  const isFiltered = input.keyword !== undefined || category !== allCategories;
  return (
    <>
      {categories.length > 1 && (
        <CategoryBar
          label={t('market.categories')}
          categories={[{ id: allCategories, label: t('market.all') }, ...categories]}
          value={category}
          onChange={(next) => setSelected({ industryCode, category: next })}
        />
      )}
      <MarketGrid
        label={t('plugins.marketTab')}
        list={list}
        failureTexts={extensionFailures}
        empty={
          <SkillMarketEmptyState
            useStandardEnterpriseEmptyState={isFiltered}
            title={t(isFiltered ? 'market.noMatch' : 'plugins.market.empty')}
          />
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
  const { installed, hasUpdate } = plugin;
  return (
    <>
      <InstallButton
        name={localized(plugin.name, plugin.nameCn)}
        isPrimary={isPrimary}
        state={
          install.isPending
            ? 'installing'
            : hasUpdate
              ? 'update'
              : installed
                ? 'installed'
                : 'available'
        }
        onInstall={() => install.mutate(plugin)}
      />
      {dialog}
    </>
  );
}
