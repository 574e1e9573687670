import { useQuery } from '@tanstack/react-query';
import { Building2, Sparkles } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import {
  completeEnterpriseItem,
  usePresentEnterpriseItem,
} from '#renderer/platform/market/enterprise-item.ts';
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
import { useListedSkills } from '../installed/use-listed-skills.ts';
import { useInstallEnterpriseSkill } from './install-enterprise-skill.ts';

interface EnterpriseSkillsProps {
  search: string;
  onOpen: (id: string) => void;
}

/** Shows the skills that the user's organisation offers. */
export function EnterpriseSkills({ search, onOpen }: EnterpriseSkillsProps) {
  const stateOf = useEnterpriseSkillState();
  const { list, switcher, items, isFiltered } = useEnterpriseMarkets({
    contentType: 'skills',
    search,
    hasUpdate: (item) => stateOf(item) === 'update',
  });
  const isStandard = useStandardEnterpriseEmptyState('skills');
  const present = usePresentEnterpriseItem();
  return (
    <>
      {switcher && <MarketChips switcher={switcher} />}
      <MarketGrid
        label={t('skills.tabs.enterprise')}
        list={list}
        failureTexts={extensionFailures}
        empty={
          <SkillMarketEmptyState
            useStandardEnterpriseEmptyState={isStandard || isFiltered}
            title={t(isFiltered ? 'market.noMatch' : 'skills.market.empty')}
          />
        }
      >
        {items.map((item) => (
          <MarketCard
            key={item.id}
            {...present(item)}
            icon={item.iconUrl ? Sparkles : Building2}
            iconUrl={item.iconUrl}
            onOpen={() => onOpen(item.id)}
          >
            <EnterpriseSkillButton item={item} />
          </MarketCard>
        ))}
      </MarketGrid>
    </>
  );
}

/** Returns a function that compares an item of the organisation's market with the installed skills. */
function useEnterpriseSkillState() {
  const installed = useListedSkills().filter(({ origin }) => origin === 'enterprise');
  return ({ id, version }: Pick<EnterpriseMarketItem, 'id' | 'version'>) => {
    const found = installed.find(({ marketSkillId }) => marketSkillId === id);
    if (!found) return 'available';
    const isOlder =
      version !== '' &&
      found.skill.version !== undefined &&
      compareVersions(version, found.skill.version) > 0;
    return isOlder ? 'update' : 'installed';
  };
}

/** Updates an installed skill if the organisation's market has a newer version. */
export function EnterpriseSkillUpdate({ id }: { id: string }) {
  const { marketplace } = useRpc();
  const install = useInstallEnterpriseSkill();
  const stateOf = useEnterpriseSkillState();
  const detail = useQuery(marketplace.getEnterpriseSkillDetail.queryOptions({ item: { id } })).data;
  const item = detail && completeEnterpriseItem(detail.item, detail.name);
  if (!item || stateOf(item) !== 'update') return null;
  return (
    <Button isBusy={install.isPending} onClick={() => install.mutate({ item })}>
      {t('market.update')}
    </Button>
  );
}

/** Installs or updates a skill of the organisation's market. */
export function EnterpriseSkillButton({
  item,
  isPrimary,
}: {
  item: EnterpriseMarketItem;
  isPrimary?: boolean;
}) {
  const install = useInstallEnterpriseSkill();
  const stateOf = useEnterpriseSkillState();
  const present = usePresentEnterpriseItem();
  return (
    <InstallButton
      name={present(item).title}
      isPrimary={isPrimary}
      state={install.isPending ? 'installing' : stateOf(item)}
      onInstall={() => install.mutate({ item })}
    />
  );
}
