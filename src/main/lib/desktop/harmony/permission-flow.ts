import type { HarmonyBridge } from '#main/lib/system/platform/arkts-bridge.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** The page of the system settings that shows the application's permissions. */
export const SETTINGS_APP_INFO_URI = 'application_info_entry';
/** The system shows its dialogs only above a window that has had this long to come to the front. */
export const RELAUNCH_FOCUS_SETTLE_MS = 300;
export const RELAUNCH_RETRY_DELAY_MS = 3000;
export const RELAUNCH_MAX_ATTEMPTS = 3;

interface Deps {
  callBridge: HarmonyBridge;
  getMainWindow: () => Pick<ShellWindow, 'isClosed' | 'show' | 'focus'> | undefined;
  relaunch: () => void;
  log: CategoryLogger;
}

/** Helps the user grant HarmonyOS's permission for the user directory. No operation throws. */
export class HarmonyPermissionFlow {
  readonly #deps: Deps;
  #restartAttempts = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Opens the application's page in the system settings. */
  jumpToAppInfoSettings(): void {
    const { callBridge, log } = this.#deps;
    try {
      callBridge('ContextPathAdapter.ShowAppInfoSettings', 'void', []);
      log.info('Requested app info settings page');
      return;
    } catch (error) {
      const data = { error: errorMessage(error) };
      log.warn('ShowAppInfoSettings bridge unavailable; falling back', data);
    }
    try {
      callBridge('ContextPathAdapter.ShowSystemSettings', 'void', [SETTINGS_APP_INFO_URI]);
      log.info('Requested system settings page', { uri: SETTINGS_APP_INFO_URI });
    } catch (error) {
      const data = { error: errorMessage(error) };
      log.error('Failed to open system settings via ArkTS bridge', data);
    }
  }

  /** Brings the main window to the front, because a system dialog needs a window to appear above. */
  async focusMainWindowForDialog(): Promise<void> {
    const { getMainWindow, log } = this.#deps;
    const window = getMainWindow();
    if (!window || window.isClosed) {
      log.warn('No main window to attach the permission dialog to');
      return;
    }
    try {
      await window.show({ focus: false });
      await window.focus();
    } catch (error) {
      const data = { error: errorMessage(error) };
      log.warn('Failed to focus main window before opening permission dialog', data);
    }
  }

  /** Restarts the application, so that it uses the user directory. The system may ignore the request at first. */
  async requestHarmonyRestart(): Promise<void> {
    const { relaunch, log } = this.#deps;
    this.#restartAttempts += 1;
    const attempt = this.#restartAttempts;
    await this.focusMainWindowForDialog();
    setTimeout(() => {
      log.info('Requesting app restart to apply user-directory paths', { attempt });
      try {
        relaunch();
      } catch (error) {
        log.error('app.relaunch threw', { error: errorMessage(error) });
      }
      if (attempt >= RELAUNCH_MAX_ATTEMPTS) {
        log.warn('Restart did not take effect; giving up until next launch', { attempt });
        return;
      }
      setTimeout(() => {
        log.warn('Still alive after restart request; retrying', { attempt });
        void this.requestHarmonyRestart();
      }, RELAUNCH_RETRY_DELAY_MS).unref();
    }, RELAUNCH_FOCUS_SETTLE_MS).unref();
  }
}
