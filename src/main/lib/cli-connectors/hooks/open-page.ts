import { windowManager } from '#main/lib/desktop/window-manager.ts';
import { openAddress } from '#main/lib/in-app-browser/browser-operations.ts';
import { getInAppBrowser } from '#main/lib/in-app-browser/start.ts';
import type { Sender, ShellWindow } from '#platform/shell/api.ts';

/**
 * Shows a page beside a task, in the window that has its other pages. A page that is open already is shown again. Throws
 * if no window can show it.
 */
export async function openPageBesideTask(
  session: { subChatId: string },
  url: string,
  browser = getInAppBrowser(),
  windows = [windowManager.getMainWorkspaceWindow(), ...windowManager.getAll()],
): Promise<void> {
  browser.identity.synchronizeIdentity();
  const [tab] = browser.tabs.listBySession(session);
  const window = windows.find((each) => each?.id === tab?.windowId) ?? windows.find(Boolean);
  if (!window) throw new Error('No window is open');
  const request = { ...session, url, reuse: true };
  const opened = await openAddress(browser, request, window, senderOf(window));
  if (!opened.ok) throw new Error(opened.message);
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
    waitingBytes: 0,
    get isCurrent() {
      return isCurrent;
    },
  };
}
