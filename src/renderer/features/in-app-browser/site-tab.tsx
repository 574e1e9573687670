import { useEffect, useRef } from 'react';
import { Globe } from 'lucide-react';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import { type BrowserSession, useBrowserPages, useBrowserSession } from './browser-session.ts';
import { conversationOf, toPanelTab } from './site-panel-tabs.ts';
import { SiteView } from './site-view.tsx';

/** Shows a web site beside a task. */
export default function SiteTab({ chat, subChatId, tab, isActive }: PanelTabProps) {
  const owner = conversationOf(tab, subChatId);
  const browser = useBrowserSession(owner, chat);
  const panel = useTaskPanel(chat.id);
  const { data: result, error, refetch } = useBrowserPages(browser);
  const isNew = tab.id === '';
  useNewPage(browser, isNew && isActive, (tabId) => {
    if (tabId) panel.open({ ...tab, id: tabId, data: { subChatId: owner } });
    panel.close(tab);
  });
  if (error) return <ErrorState error={error} onRetry={() => void refetch()} />;
  if (isNew || !result) return null;
  if (!result.ok) {
    return (
      <EmptyState
        icon={Globe}
        title={t('browser.unavailable')}
        text={t('browser.unavailable.text')}
      />
    );
  }
  const page = result.snapshot.tabs.find(({ tabId }) => tabId === tab.id);
  // The companion closes the tab of a page that is gone.
  if (!page) return null;
  return (
    <SiteView
      browser={browser}
      page={page}
      isActive={isActive}
      onClose={() => panel.close(toPanelTab(page, owner))}
    />
  );
}

/** Opens a blank page for a tab that the user has just added. `onSettled` gets its id, or nothing after a failure. */
function useNewPage(
  browser: BrowserSession,
  isWanted: boolean,
  onSettled: (tabId: string | undefined) => void,
): void {
  const isOpening = useRef(false);
  useEffect(() => {
    if (!isWanted || isOpening.current) return;
    isOpening.current = true;
    browser
      .apply(browser.rpc.open.mutate({ session: browser.session }))
      .then((opened) => {
        if (!opened.ok) throw new Error(opened.message);
        onSettled(opened.tabId);
      })
      .catch((failure: unknown) => {
        showErrorToast(failure);
        onSettled(undefined);
      })
      .finally(() => (isOpening.current = false));
  });
}
