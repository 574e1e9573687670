import { useState } from 'react';
import { SearchField } from '#renderer/platform/design/search-field.tsx';
import { Tabs } from '#renderer/platform/design/tabs.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useAddOnSearch } from '#renderer/platform/market/add-on-search.ts';
import {
  type EnterpriseEntry,
  useEnterpriseEntry,
  useEnterpriseTabFirst,
  useSettledRef,
} from '#renderer/platform/market/enterprise-tab.ts';
import { ExtensionScreen } from '#renderer/platform/market/extension-screen.tsx';
import type { PendingShare } from '#shared/market-bridge/bridge-host.ts';
import { ExtensionIntro } from '#renderer/platform/market/extension-intro.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import { AddSkillMenu } from './add/add-skill-menu.tsx';
import { ShareLinkHandler } from './add/share-link-handler.tsx';
import { AnnouncementBanner } from './announcement/announcement-banner.tsx';
import { InstalledSkill } from './detail/installed-skill.tsx';
import { PluginSkill } from './detail/plugin-skill.tsx';
import { InstalledSkills } from './installed/installed-skills.tsx';
import { useListedSkills } from './installed/use-listed-skills.ts';
import { usePluginSkills } from './installed/use-plugin-skills.ts';
import { MarketSkill } from './market/market-skill.tsx';
import { SkillMarket } from './market/skill-market.tsx';
import { EnterpriseSkill } from './organisation/enterprise-skill.tsx';
import { OrganisationTab } from './organisation/organisation-tab.tsx';
import {
  type OrganisationMarket,
  useOrganisationMarket,
} from './organisation/use-organisation-market.ts';
import { buildSkillTabs, type SkillTabId } from './skill-tabs.ts';

/** The page that describes a skill, by the place where the skill is. */
const skillPages = {
  installed: { tab: 'user', component: InstalledSkill },
  market: { tab: 'all', component: MarketSkill },
  enterprise: { tab: 'enterprise', component: EnterpriseSkill },
  plugin: { tab: 'user', component: PluginSkill },
} as const;

type SkillSource = keyof typeof skillPages;

const open = (source: SkillSource, id: string): void => {
  mainNavigation.navigate({ type: 'skills', source, id });
};
const openInstalled = (folderName: string): void => open('installed', folderName);
const openTab = (tab: SkillTabId): void => {
  mainNavigation.navigate({ type: 'skills', tab }, { replace: true });
};

/** Shows the skills of the markets and the installed ones, or describes one skill. */
export default function SkillsView({ view }: { view: MainView<'skills'> }) {
  const { id, source = 'installed' } = view;
  const organisation = useEnterpriseEntry('skill');
  const market = useOrganisationMarket({ hasNativeNavRequest: source === 'enterprise' });
  const [pendingShare, setPendingShare] = useState<PendingShare>();
  const passToFrame = (share: PendingShare): void => {
    setPendingShare(share);
    openTab('enterprise');
    // The page's address may have changed since it was loaded.
    void market.reload();
  };
  useEnterpriseTabFirst({
    enterpriseVisible: market.isTabVisible || organisation.isVisible,
    serverPriorityEnabled: organisation.isFirst,
    enterpriseTab: 'enterprise',
    settledRef: useSettledRef(id !== undefined || view.tab !== undefined),
    setActiveTab: openTab,
  });
  const page = skillPages[source as SkillSource] ?? skillPages.installed;
  const Page = page.component;
  return (
    <ExtensionScreen kind="skills">
      {id && (
        <Page
          key={`${source} ${id}`}
          id={id}
          onBack={() => mainNavigation.navigate({ type: 'skills', tab: page.tab })}
        />
      )}
      {/* The lists stay mounted behind a skill's page, so that they keep their search and filters. */}
      <div hidden={id !== undefined}>
        <SkillLists
          tab={view.tab}
          organisation={organisation}
          market={market}
          pendingShare={pendingShare}
          onShareConsumed={() => setPendingShare(undefined)}
        />
      </div>
      <ShareLinkHandler
        view={view}
        marketKind={market.pageView.kind}
        onFramedShare={passToFrame}
        onInstalled={openInstalled}
      />
    </ExtensionScreen>
  );
}

interface SkillListsProps {
  tab: string | undefined;
  organisation: EnterpriseEntry;
  market: OrganisationMarket;
  pendingShare?: PendingShare;
  onShareConsumed: () => void;
}

function SkillLists({ tab: wantedTab, organisation, market, ...share }: SkillListsProps) {
  const [search, setSearch] = useAddOnSearch();
  const [lastTab, setLastTab] = useState(wantedTab);
  const count = useListedSkills().length + usePluginSkills().length;
  // The page of a skill names no tab, and the lists behind it do not change.
  if (wantedTab && wantedTab !== lastTab) setLastTab(wantedTab);
  const tabs = buildSkillTabs({
    showEnterprise: market.isTabVisible || organisation.isVisible,
    showMarket: organisation.isMarketVisible,
    enterpriseFirst: organisation.isFirst,
    enterpriseLabel: organisation.label,
  });
  const current = tabs.find(({ id }) => id === lastTab)?.id ?? tabs[0]?.id ?? 'user';
  const searchField = (
    <div className="mb-3">
      <SearchField label={t('skills.search')} value={search} onChange={setSearch} />
    </div>
  );
  const contents = {
    all: (
      <>
        {searchField}
        <SkillMarket search={search} onOpen={(id) => open('market', id)} />
      </>
    ),
    enterprise: (
      <OrganisationTab
        market={market}
        searchField={searchField}
        search={search}
        onOpen={(id) => open('enterprise', id)}
        {...share}
      />
    ),
    user: (
      <>
        {searchField}
        <InstalledSkills
          search={search}
          onOpen={openInstalled}
          onOpenOfPlugin={(id) => open('plugin', id)}
        />
      </>
    ),
  };
  return (
    <>
      <AnnouncementBanner />
      <ExtensionIntro page="skills" text={t('skills.text')}>
        <AddSkillMenu canUpload={organisation.canUpload} onInstalled={openInstalled} />
      </ExtensionIntro>
      <Tabs
        label={t('skills.tabs')}
        value={current}
        onChange={openTab}
        tabs={tabs.map(({ id, title, labelOverride }) => ({
          id,
          label: labelOverride ?? t(title),
          ...(id === 'user' &&
            count > 0 && { badge: { count, label: t('plugins.contents.skills', { count }) } }),
          content: contents[id],
        }))}
      />
    </>
  );
}
