import { Blocks, FileDown } from 'lucide-react';
import { useState } from 'react';
import { useFileDrop } from '#renderer/platform/composer/use-file-drop.ts';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { SearchField } from '#renderer/platform/design/search-field.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { Tabs } from '#renderer/platform/design/tabs.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { pathOfFile } from '#renderer/platform/desktop/local-file.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useAddOnSearch } from '#renderer/platform/market/add-on-search.ts';
import { ExtensionScreen } from '#renderer/platform/market/extension-screen.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import { Slot } from '#renderer/platform/workbench/slot.tsx';
import type { InstalledAppItem } from '#shared/apps/installed-apps.ts';
import { workbenchesFlag } from '#shared/workbenches/flag.ts';
import { AppDetailPage } from './app-detail.tsx';
import { AppMarket } from './app-market.tsx';
import { appFailures } from './app-texts.ts';
import { InstalledApps } from './installed-apps.tsx';
import { OpenedBundleInstaller } from './opened-bundle.tsx';
import { OpenAppTarget } from './targets/open-app-target.tsx';
import { useInstalledApps, useRevokedKeyNotices } from './use-apps.ts';
import { AppInstaller, useInstallLocalApp } from './use-app-changes.tsx';

const tabIds = ['market', 'installed', 'workbenches'] as const;
type TabId = (typeof tabIds)[number];

const none: readonly InstalledAppItem[] = [];

const openTab = (tab: TabId): void => {
  mainNavigation.navigate({ type: 'office-apps', tab }, { replace: true });
};
const open = (id: string): void => {
  mainNavigation.navigate({ type: 'office-apps', id });
};

/** Shows the applications of the market and the installed ones, or describes one of them. */
export default function AppsView({ view }: { view: MainView<'office-apps'> }) {
  return (
    <AppInstaller>
      <AppsScreen view={view} />
    </AppInstaller>
  );
}

function AppsScreen({ view: { id, tab, use } }: { view: MainView<'office-apps'> }) {
  const list = useInstalledApps();
  const [lastTab, setLastTab] = useState(tab);
  // The page of an application names no tab, and the lists behind it do not change.
  if (tab && tab !== lastTab) setLastTab(tab);
  const { status, items = none } = list.data ?? {};
  useRevokedKeyNotices(items);
  if (list.isError && !list.data) {
    return (
      <ExtensionScreen kind="office-apps">
        <ErrorState error={list.error} texts={appFailures} onRetry={() => void list.refetch()} />
      </ExtensionScreen>
    );
  }
  if (!status || status === 'undecided') {
    return (
      <ExtensionScreen kind="office-apps">
        <SkeletonLines label={t('apps.loading')} />
      </ExtensionScreen>
    );
  }
  if (status === 'disabled') {
    return (
      <ExtensionScreen kind="office-apps">
        <EmptyState icon={Blocks} title={t('apps.unavailable')} text={t('apps.unavailable.text')} />
      </ExtensionScreen>
    );
  }
  const current = tabIds.find((each) => each === lastTab) ?? 'market';
  return (
    <ExtensionScreen kind="office-apps">
      {id && use !== undefined && (
        <OpenAppTarget
          key={`${id} ${use}`}
          appId={id}
          prompt={use}
          onDone={() => mainNavigation.navigate({ type: 'office-apps', id }, { replace: true })}
        />
      )}
      {id && (
        <AppDetailPage
          key={id}
          appId={id}
          onBack={() => mainNavigation.navigate({ type: 'office-apps', tab: current })}
        />
      )}
      {/* The lists stay mounted behind an application's page, so that they keep their search. */}
      <div hidden={id !== undefined}>
        <AppLists tab={current} items={items} isLoading={status === 'pending'} />
      </div>
    </ExtensionScreen>
  );
}

interface AppListsProps {
  tab: TabId;
  items: readonly InstalledAppItem[];
  isLoading: boolean;
}

function AppLists({ tab: wantedTab, items, isLoading }: AppListsProps) {
  const [search, setSearch] = useAddOnSearch();
  const hasWorkbenches = useFeatureFlag(workbenchesFlag);
  const tab = hasWorkbenches || wantedTab !== 'workbenches' ? wantedTab : 'market';
  const areWorkbenches = tab === 'workbenches';
  const onInstalled = (): void => openTab('installed');
  const local = useInstallLocalApp({ isReady: !isLoading, onInstalled });
  const searchField = (
    <SearchField
      label={t(areWorkbenches ? 'workbenchMarket.search' : 'apps.search')}
      value={search}
      onChange={setSearch}
    />
  );
  return (
    <>
      {areWorkbenches ? (
        <Slot name="workbench-intro" />
      ) : (
        <PageIntro text={t('apps.text')}>
          <Button icon={FileDown} isBusy={local.isPending} onClick={local.choose}>
            {t('apps.install.file')}
          </Button>
        </PageIntro>
      )}
      <PackageDrop onDrop={local.take} />
      <Tabs
        label={t('apps.tabs')}
        value={tab}
        onChange={openTab}
        tabs={[
          {
            id: 'market',
            label: t('apps.marketTab'),
            content: (
              <AppMarket
                search={search}
                searchField={searchField}
                installed={items}
                onOpen={open}
              />
            ),
          },
          {
            id: 'installed',
            label: t('apps.installedTab'),
            ...(items.length > 0 && {
              badge: {
                count: items.length,
                label: t('apps.installedCount', { count: items.length }),
              },
            }),
            content: (
              <InstalledApps
                search={search}
                searchField={searchField}
                items={items}
                isLoading={isLoading}
                onOpen={open}
                onFindMore={() => openTab('market')}
              />
            ),
          },
          ...(hasWorkbenches
            ? [
                {
                  id: 'workbenches' as const,
                  label: t('workbenchMarket.title'),
                  content: <Slot name="workbench-list" search={search} searchField={searchField} />,
                },
              ]
            : []),
        ]}
      />
      {local.dialog}
      {!isLoading && <OpenedBundleInstaller onInstalled={onInstalled} />}
    </>
  );
}

/** Installs a package that the user drops anywhere in the window. */
function PackageDrop({ onDrop }: { onDrop: (path: string) => void }) {
  const isDropTarget = useFileDrop((files) => void takeDropped(files, onDrop));
  if (!isDropTarget) return null;
  return (
    <p
      role="status"
      className="mb-4 rounded-card border border-dashed border-accent bg-accent-soft px-4 py-6 text-center"
    >
      {t('apps.drop')}
    </p>
  );
}

/** Installs a dropped package, or says why the files cannot be one. */
async function takeDropped(files: readonly File[], install: (path: string) => void): Promise<void> {
  const [file] = files;
  if (!file) return;
  const { name, size } = file;
  if (files.length > 1) {
    toast.error(t('apps.localInstall.errors.dropMultiple'));
  } else if (!name.toLowerCase().endsWith('.nkapp')) {
    toast.error(t('apps.localInstall.errors.dropType', { name }));
  } else if (size === 0) {
    toast.error(t('apps.localInstall.errors.dropEmpty', { name }));
  } else {
    const path = await pathOfFile(file);
    if (path === undefined) toast.error(t('apps.localInstall.errors.path'));
    else install(path);
  }
}
