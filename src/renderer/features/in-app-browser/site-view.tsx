import { Globe } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { returnFromFrame } from '#renderer/platform/design/frame-focus.ts';
import { GuestView } from '#renderer/platform/guests/guest-view.tsx';
import { useWebviewCrashRecovery } from '#renderer/platform/guests/use-webview-crash-recovery.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { InAppBrowserTabSnapshot } from '#shared/in-app-browser/records.ts';
import type { BrowserSession } from './browser-session.ts';
import { Downloads } from './downloads.tsx';
import { findSiteShortcut } from './site-shortcuts.ts';
import { type SiteActions, SiteToolbar } from './site-toolbar.tsx';
import { useSiteGuest } from './use-site-guest.ts';

interface SiteViewProps {
  browser: BrowserSession;
  page: InAppBrowserTabSnapshot;
  isActive: boolean;
  onClose: () => void;
}

/** Shows one page with its toolbar. */
export function SiteView({ browser, page, isActive, onClose }: SiteViewProps) {
  const { rpc, session } = browser;
  const { tabId, loadState } = page;
  const address = page.pendingUrl ?? page.url;
  // A page can write into the window that it has opened, which then has content but no address.
  const hasOnlyContent = page.webContentsId !== null && loadState === 'loaded';
  const isBlank = address === '' && !page.filePath && !hasOnlyContent;
  const addressField = useRef<HTMLInputElement>(null);
  const guest = useRef<HTMLDivElement>(null);
  const [showsDownloads, setShowsDownloads] = useState(false);
  const { failure, retry } = useSiteGuest(browser, page, isActive && !isBlank);
  const focusPage = (): void => guest.current?.querySelector('textarea')?.focus();
  const actions: SiteActions = {
    command: (command) => browser.run(rpc.command.mutate({ session, tabId, command })),
    navigate: (url) => {
      focusPage();
      browser.run(rpc.navigate.mutate({ session, tabId, url }));
    },
    openOutside: () => void openExternal(address),
    showDownloads: () => setShowsDownloads(true),
    close: onClose,
  };
  const recovery = useWebviewCrashRecovery({
    webviewRef: guest,
    tag: 'in-app-browser',
    src: address,
    enabled: isActive,
  });
  useEffect(() => {
    // The keyboard would be left without focus after a page has opened another one, and after a new tab's first address.
    const focused = document.activeElement;
    const isLost = focused === document.body || focused?.closest('[inert]');
    if (isActive && isLost) focusPage();
  }, [isActive, isBlank]);
  const isRetry = useRef(false);
  const reload = useEffectEvent(() => {
    actions.command(isRetry.current ? 'reload' : 'recover');
    isRetry.current = false;
  });
  useEffect(() => {
    if (recovery.remountKey > 0) reload();
  }, [recovery.remountKey]);
  const retryCrashed = (): void => {
    isRetry.current = true;
    recovery.retry();
  };

  return (
    <div
      className="flex min-h-0 flex-1 flex-col"
      onKeyDown={(event) => {
        const shortcut = findSiteShortcut(event.nativeEvent);
        if (!shortcut) return;
        event.preventDefault();
        returnFromFrame();
        if (shortcut === 'address') addressField.current?.focus();
        else if (!isBlank) actions.command('reload');
      }}
    >
      <SiteToolbar page={page} isBlank={isBlank} actions={actions} addressField={addressField} />
      <div
        ref={guest}
        aria-busy={loadState === 'loading'}
        className="relative flex min-h-0 flex-1 flex-col border-t border-line"
      >
        {loadState === 'loading' && (
          <div
            aria-hidden
            className="absolute inset-x-0 top-0 z-10 h-0.5 animate-pulse bg-accent"
          />
        )}
        {isBlank && <EmptyState icon={Globe} title={t('browser.blank')} />}
        {failure !== undefined && <ErrorState error={failure} onRetry={retry} />}
        {!isBlank && failure === undefined && (
          <GuestView
            slot={tabId}
            label={t('browser.page')}
            isHidden={!isActive}
            onRetry={recovery.beyondRetry ? retryCrashed : undefined}
          />
        )}
      </div>
      <Downloads browser={browser} isOpen={showsDownloads} onOpenChange={setShowsDownloads} />
    </div>
  );
}
