import { windowManager } from '#main/lib/desktop/window-manager.ts';
import { openAddress } from '#main/lib/in-app-browser/browser-operations.ts';
import { getInAppBrowser } from '#main/lib/in-app-browser/start.ts';
import type { Sender, ShellWindow } from '#platform/shell/api.ts';
import type { InAppBrowserSessionRef } from '#shared/in-app-browser/session-ref.ts';

/**
 * Shows a page beside a task, in the window that has its other pages. A page that is open already is shown again. Throws
 * if no window can show it.
 */
export async function openPageBesideTask(
  session: InAppBrowserSessionRef,
  url: string,
  browser = getInAppBrowser(),
  windows = [windowManager.getMainWorkspaceWindow(), ...windowManager.getAll()],
): Promise<void> {
  browser.identity.synchronizeIdentity();
  const [tab] = browser.tabs.listBySession(session);
  const owner = windows.find((window) => window?.id === tab?.windowId);
  let reason = 'No window is open';
  // Only a window that shows a task in the background can open its pages.
  for (const window of new Set([owner, ...windows])) {
    if (!window) continue;
    const request = { ...session, url, reuse: true };
    const opened = await openAddress(browser, request, window, senderOf(window));
    if (opened.ok) return;
    reason = opened.message;
  }
  throw new Error(reason);
}

/** Stands for the document that the window shows now. */
function senderOf(window: ShellWindow): Sender {
  const { page } = window;
  let isCurrent = true;
  const stop = page.onUnloaded(() => {
    isCurrent = false;
    stop();
  });
  return {
    window,
    page,
    documentId: '',
    address: page.address,
    get isCurrent() {
      return isCurrent;
    },
  };
}
