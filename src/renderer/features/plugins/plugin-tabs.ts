import { useQuery } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useIndustryCode } from '#renderer/platform/market/industry.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';

export type PluginTabId = 'enterprise' | 'builtin' | 'custom';

interface PluginTab {
  id: PluginTabId;
  title: LabelKey;
  /** The organisation's own name for its market. */
  labelOverride?: string;
  count?: number;
}

interface PluginTabOptions {
  showEnterprise?: boolean;
  showMarket?: boolean;
  enterpriseFirst?: boolean;
  enterpriseLabel?: string;
  builtinCount?: number;
  customCount?: number;
}

/** Returns the tabs of the plugin screen in their order. "builtin" is the public market. */
export function buildPluginTabs(options: PluginTabOptions): PluginTab[] {
  const { showEnterprise = false, showMarket = true, enterpriseFirst = false } = options;
  const { enterpriseLabel: labelOverride, builtinCount, customCount } = options;
  const enterprise: PluginTab[] = showEnterprise
    ? [{ id: 'enterprise', title: 'plugins.enterpriseTab', labelOverride }]
    : [];
  return [
    ...(enterpriseFirst ? enterprise : []),
    ...(showMarket
      ? [{ id: 'builtin', title: 'plugins.marketTab', count: builtinCount } as const]
      : []),
    ...(enterpriseFirst ? [] : enterprise),
    { id: 'custom', title: 'plugins.customTab', count: customCount },
  ];
}

/** Returns the tabs with their texts, and with the number of plugins in the public market. */
export function usePluginTabs(options: Omit<PluginTabOptions, 'builtinCount'>) {
  const { plugins } = useRpc();
  const input = { page: 1, pageSize: 1, industryCode: useIndustryCode() };
  const market = useQuery({
    ...plugins.listMarketPaginated.queryOptions(input),
    enabled: options.showMarket ?? true,
  });
  const tabs = buildPluginTabs({ ...options, builtinCount: market.data?.totalSize });
  return tabs.map(({ id, title, labelOverride, count }) => ({
    id,
    label: labelOverride ?? t(title),
    ...(count !== undefined && {
      count,
      countAriaLabel: t('plugins.tabCountAria', { count }),
    }),
  }));
}
