import { useAtom } from 'jotai';
import { useEffect, useRef } from 'react';
import { launchedSiteAtom } from '#renderer/platform/app-views/window-launch.ts';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import {
  keyOfTab,
  usePanelLayout,
  useTaskPanel,
} from '#renderer/platform/workbench/panel/panel-state.ts';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import type { InAppBrowserEvent } from '#shared/in-app-browser/records.ts';
import { getInAppBrowserSessionKey } from '#shared/in-app-browser/session-ref.ts';
import { useBrowserPages, useBrowserSession } from './browser-session.ts';
import { comparePanel, toPanelTab } from './site-panel-tabs.ts';

/** Keeps the panel's tabs and the open pages of a task the same, and opens its links. */
export default function SiteTabsCompanion({
  chat,
  subChatId,
}: Pick<PanelTabProps, 'chat' | 'subChatId'>) {
  const browser = useBrowserSession(subChatId, chat);
  const { data: result } = useBrowserPages(browser);
  const snapshot = result?.ok ? result.snapshot : undefined;
  const { tabs: panelTabs, activeKey, isOpen } = usePanelLayout(chat.id);
  const panel = useTaskPanel(chat.id);
  const [launchedSite, setLaunchedSite] = useAtom(launchedSiteAtom);
  const known = useRef<ReadonlySet<string>>(undefined);
  const closing = useRef(new Set<string>());
  /** The key of the tab that was shown when a page opened, by the key of the page's tab. */
  const openers = useRef(new Map<string, string | undefined>());

  useSubscription(browser.rpc.events, undefined, {
    onData: follow,
    onError: showErrorToast,
  });

  function follow(event: InAppBrowserEvent): void {
    if (event.type === 'host-command') {
      const page = snapshot?.tabs.find(({ tabId }) => tabId === snapshot.activeTabId);
      const [asked, here] = [event.args[0], browser.session].map(getInAppBrowserSessionKey);
      const isHere = asked === here;
      if (page && isHere) panel.open(toPanelTab(page, subChatId));
      const reply = { id: event.id, isCompleted: isHere && page !== undefined };
      browser.rpc.completeHostCommand.mutate(reply).catch(showErrorToast);
      return;
    }
    if (event.type === 'guest-suspend-request') {
      const { tabId, guestGeneration, webContentsId, ...session } = event.input;
      const guest = { session, tabId, guestGeneration, webContentsId };
      // The page may have been shown or closed again by now, which is no failure.
      void browser.rpc.suspendGuest.mutate(guest).catch(() => undefined);
      return;
    }
    if (event.type === 'session-snapshot') browser.receive(event.snapshot);
    else if (event.type === 'download') browser.receiveDownload(event.record);
    else browser.reset(event);
  }

  useEffect(() => {
    const open = async (url: string): Promise<void> => {
      const { rpc, session } = browser;
      const opened = await browser.apply(rpc.open.mutate({ session, url, reuse: true }));
      const page = opened.ok && opened.snapshot.tabs.find(({ tabId }) => tabId === opened.tabId);
      if (page) panel.open(toPanelTab(page, subChatId));
      else await openExternal(url);
    };
    if (launchedSite !== undefined) {
      setLaunchedSite(undefined);
      open(launchedSite).catch(showErrorToast);
    }
    return commandRegistry.register(RENDERER_COMMANDS.SITE_OPEN, open);
  }, [browser, panel, subChatId, launchedSite, setLaunchedSite]);

  useEffect(() => {
    if (!snapshot) return;
    const changes = comparePanel(panelTabs, snapshot, subChatId, known.current);
    known.current = new Set(snapshot.tabs.map(({ tabId }) => tabId));
    changes.put.forEach(panel.put);
    changes.remove.forEach(panel.close);
    // A sign-in window closes by itself, and the user goes on where it was opened.
    if (isOpen && activeKey && changes.remove.some((tab) => keyOfTab(tab) === activeKey)) {
      const openerKey = openers.current.get(activeKey);
      const opener = panelTabs.find((tab) => keyOfTab(tab) === openerKey);
      if (opener && !changes.remove.includes(opener)) panel.open(opener);
    }
    if (changes.show) {
      openers.current.set(keyOfTab(changes.show), activeKey);
      panel.open(changes.show);
    }
    for (const page of changes.closePages) {
      const { tabId } = page;
      if (closing.current.has(tabId)) continue;
      closing.current.add(tabId);
      browser
        .apply(browser.rpc.close.mutate({ session: browser.session, tabId }))
        .then((closed) => {
          if (!closed.ok) panel.put(toPanelTab(page, subChatId));
        }, showErrorToast)
        .finally(() => closing.current.delete(tabId));
    }
  }, [snapshot, panelTabs, activeKey, isOpen, panel, browser, subChatId]);

  return null;
}
