import type { PendingShare } from '#shared/market-bridge/bridge-host.ts';
import { SkillCenterFrame } from '#renderer/platform/market-frames/skill-center-frame.tsx';
import { useEnterpriseMarkets } from '#renderer/platform/market/use-enterprise-markets.ts';
import { resolveSkillMarketPageMode } from './page-mode.ts';

interface TabVisibility {
  /** Whether the organisation has a market for this account. */
  isEligible: boolean;
  hasFrame: boolean;
}

const skillMarketId = 'enterprise-skill-market';

/** How the skill screen reaches the organisation's market. */
const skillMarketEntry = {
  id: skillMarketId,
  trackingSource: 'enterprise_market',
  resolveWorkbenchRoute: resolveSkillMarketPageMode,
  /** Only a framed market takes a shared skill; the native one has a dialog for it. */
  resolvePendingShareDelivery: (share: PendingShare | undefined, isFramed: boolean) =>
    isFramed ? share : undefined,
  resolveEnterpriseTabVisible: ({ isEligible, hasFrame }: TabVisibility) => isEligible || hasFrame,
  FullPageView: SkillCenterFrame,
  useCatalog: useEnterpriseMarkets,
};

export type EnterpriseSkillMarketAdapter = typeof skillMarketEntry;

/** Returns the skill market's adapter. Throws if the organisation's market has another one. */
export function resolveEnterpriseSkillMarketAdapter(
  resolveEntry: () => EnterpriseSkillMarketAdapter = () => skillMarketEntry,
): EnterpriseSkillMarketAdapter {
  const entry = resolveEntry();
  if (entry.id !== skillMarketId) throw new Error(`技能企业市场缺少统一入口适配：${entry.id}`);
  return entry;
}
