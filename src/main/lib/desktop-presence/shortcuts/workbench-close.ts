import { windowManager } from '#main/lib/desktop/window-manager.ts';
import type { InAppBrowser } from '#main/lib/in-app-browser/in-app-browser.ts';
import { followInAppBrowser } from '#main/lib/in-app-browser/start.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { resolveFocusedInAppBrowserPage } from './focused-browser-page.ts';
import { shortcutRecording } from './shortcut-recording.ts';
import { getCloseTabHotkeys, workbenchCloseRequests } from './workbench-close-handlers.ts';
import { WorkbenchCloseKeys } from './workbench-close-keys.ts';

/** Makes the hotkey that closes a tab work inside the tabs of the in-app browser, until disposed. */
export function startWorkbenchClose(): Dispose {
  return followInAppBrowser(installKeys);
}

function installKeys({ tabs, identity, onGuestMounted }: InAppBrowser): Dispose {
  const getIdentityGeneration = (): number => identity.peekInAppBrowserIdentityGeneration();
  const keys = new WorkbenchCloseKeys<ShellWindow>({
    isMac: process.platform === 'darwin',
    recording: shortcutRecording,
    getCloseTabHotkeys,
    isGuestOf: (window, guest) =>
      resolveFocusedInAppBrowserPage(window, guest, { tabs, getIdentityGeneration }) !== undefined,
    requestWorkbenchOrWindowClose: workbenchCloseRequests.requestWorkbenchOrWindowClose,
    log: createCategoryLogger('WorkbenchClose'),
  });
  return onGuestMounted(({ tab, guest, isCurrent }) => {
    const getWindow = () => windowManager.getAll().find(({ id }) => id === tab.windowId);
    keys.installWorkbenchGuestKeybindings({ guest, getWindow, isCurrent });
  });
}
