import { CircleAlert, Globe, RotateCw } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useSyncExternalStore } from 'react';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { Spinner } from '#renderer/platform/design/spinner.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { GuestView } from '#renderer/platform/guests/guest-view.tsx';
import { useWebviewCrashRecovery } from '#renderer/platform/guests/use-webview-crash-recovery.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { PanelTab, PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import { standardWebFlag } from '#shared/standard-web/flag.ts';
import { conversationOfPage, placeOfPage, urlOf } from './business-page-tabs.ts';
import type { PagePlace } from './business-pages.ts';
import type { StandardWebAppHost } from './standard-web-app-host.ts';
import { useBusinessPages } from './use-business-pages.ts';

/** Shows a page of a business application, signed in, beside a conversation. */
export default function BusinessPageTab({ chat, subChatId, tab, isActive }: PanelTabProps) {
  const { pages, at } = useBusinessPages(chat, conversationOfPage(tab, subChatId));
  const host = useSyncExternalStore(pages.onChanged, () => pages.get(placeOfPage(tab, chat.id)));
  const show = useEffectEvent((place: PagePlace) => pages.show(tab, place));
  useEffect(() => show(at), [pages, at, tab.id]);
  if (!host) return null;
  return <BusinessPage key={tab.id} host={host} tab={tab} isActive={isActive} />;
}

interface BusinessPageProps {
  host: StandardWebAppHost;
  tab: PanelTab;
  isActive: boolean;
}

function BusinessPage({ host, tab, isActive }: BusinessPageProps) {
  const view = useSyncExternalStore(host.onChanged, host.getView);
  const area = useRef<HTMLDivElement>(null);
  const url = urlOf(tab);
  const recovery = useWebviewCrashRecovery({
    webviewRef: area,
    tag: 'business-page',
    src: url,
    enabled: isActive,
  });
  const { remountKey, beyondRetry, retry } = recovery;
  useEffect(() => {
    host.setPresented(isActive);
    return () => host.setPresented(false);
  }, [host, isActive]);
  useEffect(() => {
    if (remountKey > 0) void host.recover();
  }, [host, remountKey]);
  const hasRules = useFeatureFlag(standardWebFlag);
  useEffect(() => {
    // After a start, the rules may arrive later than the tab.
    if (hasRules && host.getView().state === 'unclaimed') void host.open();
  }, [host, hasRules]);

  return (
    <div ref={area} className="relative flex min-h-0 flex-1 flex-col">
      {view.state === 'open' ? (
        <GuestView
          slot={view.slot}
          label={t('businessPage.title')}
          isHidden={!isActive}
          onRetry={beyondRetry ? retry : undefined}
        />
      ) : (
        <BusinessPageProblem host={host} url={url} />
      )}
    </div>
  );
}

function BusinessPageProblem({ host, url }: { host: StandardWebAppHost; url: string }) {
  const view = useSyncExternalStore(host.onChanged, host.getView);
  const retry = (
    <Button icon={RotateCw} onClick={() => void host.act('retry')}>
      {t('common.retry')}
    </Button>
  );
  switch (view.state) {
    case 'failed':
      return (
        <EmptyState
          icon={CircleAlert}
          title={t('businessPage.failed')}
          text={t('businessPage.failed.text')}
        >
          {retry}
        </EmptyState>
      );
    case 'refused':
      return (
        <EmptyState
          icon={CircleAlert}
          title={t('businessPage.refused')}
          text={t(`businessPage.refused.${view.failure}`)}
        >
          <div className="flex justify-center gap-2">
            {retry}
            <Button onClick={() => void host.act('open_directly')}>
              {t('businessPage.openDirectly')}
            </Button>
          </div>
        </EmptyState>
      );
    case 'unclaimed':
      return (
        <EmptyState
          icon={Globe}
          title={t('businessPage.unclaimed')}
          text={t('businessPage.unclaimed.text')}
        >
          <Button onClick={() => void openExternal(url)}>{t('businessPage.openOutside')}</Button>
        </EmptyState>
      );
    case 'opening':
    case 'open':
    case 'suspended':
    case 'closed':
      return (
        <div className="m-auto animate-late">
          <Spinner />
        </div>
      );
  }
}
