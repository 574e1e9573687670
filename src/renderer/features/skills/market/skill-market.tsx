import { Sparkles } from 'lucide-react';
import { useState } from 'react';
import { Notice } from '#renderer/platform/design/notice.tsx';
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
import { toReadableName } from '#renderer/platform/skills/skill-list.ts';
import type { MarketSkillCard } from '#shared/extension-market/skill-records.ts';
import { useListedSkills } from '../installed/use-listed-skills.ts';
import { useSkillCategoryDictionary } from './category-dictionary.ts';
import { resolveMarketSkillInstallState } from './install-state.ts';
import { useInstallMarketSkill, useUpdateMarketSkill } from './use-install-skill.ts';

const pageSize = 30;

interface SkillMarketProps {
  search: string;
  onOpen: (id: string) => void;
}

/** Shows the public market's skills, by category. */
export function SkillMarket({ search, onOpen }: SkillMarketProps) {
  const { skills } = useRpc();
  const industryCode = useIndustryCode();
  const { data: dictionary, selectionKey } = useSkillCategoryDictionary();
  const [selected, setSelected] = useState({ selectionKey, category: allCategories });
  const category = selected.selectionKey === selectionKey ? selected.category : allCategories;
  const input = {
    keyword: useSettledText(search),
    category: category || undefined,
    industryCode,
    pageSize,
  };
  const list = useMarketPages({
    queryKey: skills.listMarket.queryKey(input),
    load: (page, signal) => skills.listMarket.query({ ...input, page }, { signal }),
  });
  const pages = list.data?.pages ?? [];
  const isFiltered = input.keyword !== undefined || category !== allCategories;
  return (
    <>
      {pages.some(({ isOffline }) => isOffline) && (
        <Notice tone="warning">{t('skills.market.offline')}</Notice>
      )}
      <CategoryFilter
        categories={dictionary?.categories}
        value={category}
        onChange={(next) => setSelected({ selectionKey, category: next })}
      />
      <MarketGrid
        label={t('skills.tabs.skillSquare')}
        list={list}
        failureTexts={extensionFailures}
        empty={
          isFiltered ? (
            <NoMatch kind="skills" />
          ) : (
            <SkillMarketEmptyState
              useStandardEnterpriseEmptyState={false}
              title={t('skills.market.empty')}
            />
          )
        }
      >
        {pages
          .flatMap((page) => page.skills)
          .map((skill) => (
            <SkillCard key={skill.id} skill={skill} onOpen={() => onOpen(skill.id)} />
          ))}
      </MarketGrid>
    </>
  );
}

function SkillCard({ skill, onOpen }: { skill: MarketSkillCard; onOpen: () => void }) {
  const localized = useLocalized();
  const title = localized(toReadableName(skill.name), skill.nameCn);
  return (
    <MarketCard
      title={title}
      text={localized(skill.description, skill.descriptionCn)}
      icon={Sparkles}
      iconUrl={skill.iconUrl}
      badge={skill.author}
      onOpen={onOpen}
    >
      <MarketSkillButton skill={skill} />
    </MarketCard>
  );
}

/** Installs or updates a skill of the public market. */
export function MarketSkillButton({
  skill,
  isPrimary,
}: {
  skill: MarketSkillCard;
  isPrimary?: boolean;
}) {
  const industryCode = useIndustryCode();
  const localized = useLocalized();
  const install = useInstallMarketSkill();
  const update = useUpdateMarketSkill();
  const installedSkills = useListedSkills().map((entry) => ({ ...entry.skill, ...entry }));
  const state = resolveMarketSkillInstallState(skill, installedSkills);
  const name = localized(toReadableName(skill.name), skill.nameCn);
  const isBusy = install.isPending || update.isPending;
  const { installFolderName: folderName } = state;
  return (
    <InstallButton
      name={name}
      isPrimary={isPrimary}
      state={isBusy ? 'installing' : installStateOf(state)}
      onInstall={() => {
        if (state.hasUpdate && folderName) update.mutate({ folderName, name });
        else install.mutate({ folderName: skill.id, name, industryCode });
      }}
    />
  );
}
