import { useEffect, useState } from 'react';
import { SearchField } from '#renderer/platform/design/search-field.tsx';
import { Tabs } from '#renderer/platform/design/tabs.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useAddOnSearch } from '#renderer/platform/market/add-on-search.ts';
import { Slot } from '#renderer/platform/workbench/slot.tsx';
import {
  type EnterpriseEntry,
  useEnterpriseEntry,
  useEnterpriseTabFirst,
  useSettledRef,
} from '#renderer/platform/market/enterprise-tab.ts';
import { ExtensionScreen } from '#renderer/platform/market/extension-screen.tsx';
import { ExtensionIntro } from '#renderer/platform/market/extension-intro.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import { AddPluginMenu } from './add/add-plugin-menu.tsx';
import { SharedPluginDialog } from './add/shared-plugin-dialog.tsx';
import { InstalledPluginPage } from './detail/installed-plugin.tsx';
import { InstalledPlugins } from './installed/installed-plugins.tsx';
import { MarketPlugin } from './market/market-plugin.tsx';
import { PluginMarket } from './market/plugin-market.tsx';
import { EnterprisePlugin } from './organisation/enterprise-plugin.tsx';
import { OrganisationTab } from './organisation/organisation-tab.tsx';
import { type PluginTabId, usePluginTabs } from './plugin-tabs.ts';
import { useInstalledPlugins } from './use-plugins.ts';

/** The page that describes a plugin, by the place where the plugin is. */
const pluginPages = {
  installed: { tab: 'custom', component: InstalledPluginPage },
  market: { tab: 'builtin', component: MarketPlugin },
  enterprise: { tab: 'enterprise', component: EnterprisePlugin },
} as const;

type PluginSource = keyof typeof pluginPages;

const open = (source: PluginSource, id: string): void => {
  mainNavigation.navigate({ type: 'plugins', source, id });
};
const openInstalled = (folderName: string): void => open('installed', folderName);
const openTab = (tab: PluginTabId): void => {
  mainNavigation.navigate({ type: 'plugins', tab }, { replace: true });
};

/** Shows the plugins of the markets and the installed ones, or describes one plugin. */
export default function PluginsView({ view }: { view: MainView<'plugins'> }) {
  const { id, source = 'installed', shareId } = view;
  const organisation = useEnterpriseEntry('plugin');
  const [shared, setShared] = useState<string>();
  if (shareId && shared !== shareId) setShared(shareId);
  useEffect(() => {
    // The link is followed once, also if the user comes back to this view.
    if (shareId) mainNavigation.navigate({ type: 'plugins' }, { replace: true });
  }, [shareId]);
  useEnterpriseTabFirst({
    enterpriseVisible: organisation.isVisible,
    serverPriorityEnabled: organisation.isFirst,
    enterpriseTab: 'enterprise',
    settledRef: useSettledRef(id !== undefined || view.tab !== undefined),
    setActiveTab: openTab,
  });
  const page = pluginPages[source as PluginSource] ?? pluginPages.installed;
  const Page = page.component;
  return (
    <ExtensionScreen kind="plugins">
      {id && (
        <Page
          key={`${source} ${id}`}
          id={id}
          onBack={() => mainNavigation.navigate({ type: 'plugins', tab: page.tab })}
        />
      )}
      {/* The lists stay mounted behind a plugin's page, so that they keep their search and filters. */}
      <div hidden={id !== undefined}>
        <PluginLists tab={view.tab} organisation={organisation} onShared={setShared} />
      </div>
      {shared && (
        <SharedPluginDialog
          shareId={shared}
          onClose={() => setShared(undefined)}
          onInstalled={(folderName) => {
            setShared(undefined);
            openInstalled(folderName);
          }}
        />
      )}
    </ExtensionScreen>
  );
}

interface PluginListsProps {
  tab: string | undefined;
  organisation: EnterpriseEntry;
  onShared: (shareId: string) => void;
}

function PluginLists({ tab: wantedTab, organisation, onShared }: PluginListsProps) {
  const [search, setSearch] = useAddOnSearch();
  const [lastTab, setLastTab] = useState(wantedTab);
  // The page of a plugin names no tab, and the lists behind it do not change.
  if (wantedTab && wantedTab !== lastTab) setLastTab(wantedTab);
  const tabs = usePluginTabs({
    showEnterprise: organisation.isVisible,
    showMarket: organisation.isMarketVisible,
    enterpriseFirst: organisation.isFirst,
    enterpriseLabel: organisation.label,
    customCount: useInstalledPlugins().length,
  });
  const current = tabs.find(({ id }) => id === lastTab)?.id ?? tabs[0]?.id ?? 'custom';
  const searchField = (
    <div className="mb-3">
      <SearchField label={t('plugins.search')} value={search} onChange={setSearch} />
    </div>
  );
  const contents = {
    builtin: (
      <>
        {searchField}
        <PluginMarket search={search} onOpen={(id) => open('market', id)} />
      </>
    ),
    enterprise: (
      <OrganisationTab
        searchField={searchField}
        search={search}
        onOpen={(id) => open('enterprise', id)}
      />
    ),
    custom: (
      <>
        {searchField}
        <InstalledPlugins search={search} onOpen={openInstalled} />
      </>
    ),
  };
  return (
    <>
      <Slot name="extension-page-banner" page="plugins" />
      <ExtensionIntro page="plugins" text={t('plugins.text')}>
        {organisation.canUpload && (
          <AddPluginMenu onInstalled={openInstalled} onShared={onShared} />
        )}
      </ExtensionIntro>
      <Tabs
        label={t('plugins.tabs')}
        value={current}
        onChange={openTab}
        tabs={tabs.map(({ id, label, count, countAriaLabel }) => ({
          id,
          label,
          ...(count !== undefined && countAriaLabel && { badge: { count, label: countAriaLabel } }),
          content: contents[id],
        }))}
      />
    </>
  );
}
