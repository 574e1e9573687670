import { useEffect, useState } from 'react';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import type { InAppBrowserTabSnapshot } from '#shared/in-app-browser/records.ts';
import type { BrowserSession } from './browser-session.ts';

/**
 * Has the main process load the page while it is shown, and reports when it is. Pages that are out of sight may be
 * unloaded to save memory.
 */
export function useSiteGuest(
  browser: BrowserSession,
  { tabId, webContentsId, guestGeneration }: InAppBrowserTabSnapshot,
  isShown: boolean,
) {
  const [failure, setFailure] = useState<unknown>();
  const isMounted = webContentsId !== null;

  useEffect(() => {
    if (!isShown || isMounted || failure !== undefined) return;
    const { rpc, session } = browser;
    browser.apply(rpc.mount.mutate({ session, tabId, guestGeneration })).then((mounted) => {
      // The page has got another guest in the meantime, and the next snapshot says so.
      if (!mounted.ok && mounted.code === 'internal_error') setFailure(new Error(mounted.message));
    }, setFailure);
  }, [browser, tabId, guestGeneration, isShown, isMounted, failure]);

  useEffect(() => {
    if (!isShown) return undefined;
    const { rpc, session } = browser;
    rpc.activate.mutate({ session, tabId }).catch(showErrorToast);
    if (webContentsId === null) return undefined;
    const report = (presented: boolean): void => {
      const guest = { session, tabId, guestGeneration, webContentsId, presented };
      // A guest that has gone by now needs no report.
      void rpc.present.mutate(guest).catch(() => undefined);
    };
    report(true);
    return () => report(false);
  }, [browser, tabId, guestGeneration, webContentsId, isShown]);

  return { failure, retry: () => setFailure(undefined) };
}
