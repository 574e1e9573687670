import { PREMIUM_LOGIN_POPUP_IPC } from '#shared/embedded-apps/bridge-channels.ts';
import type { BridgeShell } from '../bridge.ts';

/** Creates `premiumLoginPopup`, with which the sign-in window's error page offers ways to go on. */
export function createPremiumLoginPopupBridge(shell: Pick<BridgeShell, 'send'>) {
  return Object.freeze({
    openInBrowser: () => shell.send(PREMIUM_LOGIN_POPUP_IPC.openInBrowser),
    retry: () => shell.send(PREMIUM_LOGIN_POPUP_IPC.retry),
    /** The main process treats this as a plain retry: a page with a bad certificate is never loaded. */
    trustAndRetry: () => shell.send(PREMIUM_LOGIN_POPUP_IPC.trustAndRetry),
  });
}
