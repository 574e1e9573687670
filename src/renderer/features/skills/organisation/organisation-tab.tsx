import { CircleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { PendingShare } from '#shared/market-bridge/bridge-host.ts';
import { MarketSkeletonGrid } from '#renderer/platform/market/market-states.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { EnterpriseSkills } from './enterprise-skills.tsx';
import type { OrganisationMarket } from './use-organisation-market.ts';

interface OrganisationTabProps {
  market: OrganisationMarket;
  /** Shown above the organisation's list. Its own web page has a search of its own. */
  searchField: ReactNode;
  search: string;
  pendingShare?: PendingShare;
  onShareConsumed: () => void;
  onOpen: (id: string) => void;
}

/** Shows the market of the user's organisation, or how to reach it again. */
export function OrganisationTab(props: OrganisationTabProps) {
  const { market, searchField, search, pendingShare, onShareConsumed, onOpen } = props;
  const { adapter, pageView, frame, reload, signInAgain } = market;
  switch (pageView.kind) {
    case 'auth-recovery':
      return (
        <EmptyState
          icon={CircleAlert}
          title={t('market.frame.signInFailed.title')}
          text={t('market.frame.signInFailed.text')}
        >
          <Button onClick={() => void signInAgain().catch(showErrorToast)}>
            {t('common.retry')}
          </Button>
        </EmptyState>
      );
    case 'load-error':
      return (
        <EmptyState
          icon={CircleAlert}
          title={t('enterpriseMarketLoadError.title')}
          text={t('enterpriseMarketLoadError.description')}
        >
          <Button onClick={() => void reload()}>{t('enterpriseMarketLoadError.retry')}</Button>
        </EmptyState>
      );
    case 'loading':
      return <MarketSkeletonGrid />;
    case 'legacy-iframe':
      return (
        frame && (
          <adapter.FullPageView
            frame={frame}
            pendingShare={adapter.resolvePendingShareDelivery(pendingShare, true)}
            onShareConsumed={onShareConsumed}
            navigateSkillCenter={({ tab, detailSkillId }) =>
              mainNavigation.navigate(
                detailSkillId
                  ? { type: 'skills', source: 'installed', id: detailSkillId }
                  : { type: 'skills', tab },
              )
            }
          />
        )
      );
    case 'native':
      return (
        <>
          {searchField}
          <EnterpriseSkills search={search} onOpen={onOpen} />
        </>
      );
  }
}
