import { Blocks } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useFeatureFlags } from '#renderer/platform/configuration/feature-flags.ts';
import { SearchField } from '#renderer/platform/design/search-field.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { ExtensionScreen } from '#renderer/platform/market/extension-screen.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { appsFlag } from '#shared/apps/flags.ts';
import { readFeatureFlag } from '#shared/feature-flags.ts';
import { workbenchesFlag } from '#shared/workbenches/flag.ts';
import WorkbenchIntro from './workbench-intro.tsx';
import WorkbenchList from './workbench-list.tsx';

/** Shows the workbenches by themselves. Where the user has other applications, they are on the same page. */
export default function WorkbenchMarketView() {
  const flags = useFeatureFlags();
  const hasApps = readFeatureFlag(flags, appsFlag) === true;
  const isOffered = readFeatureFlag(flags, workbenchesFlag) === true;
  const [search, setSearch] = useState('');
  useEffect(() => {
    if (!hasApps) return;
    mainNavigation.navigate({ type: 'office-apps', tab: 'workbenches' }, { replace: true });
  }, [hasApps]);
  if (hasApps) return null;
  return (
    <ExtensionScreen kind="workbench-market">
      {isOffered ? (
        <>
          <WorkbenchIntro />
          <WorkbenchList
            search={search}
            searchField={
              <SearchField
                label={t('workbenchMarket.search')}
                value={search}
                onChange={setSearch}
              />
            }
          />
        </>
      ) : (
        <EmptyState icon={Blocks} title={t('apps.unavailable')} />
      )}
    </ExtensionScreen>
  );
}
