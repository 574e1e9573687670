import type { ShellWindow } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { t } from '../language.ts';
import { getShell } from '../shell.ts';
import { windowManager } from '../window-manager.ts';
import { getHarmonyDesktop } from './harmony-desktop.ts';

/** Fits the application's windows into the desktop of HarmonyOS, until disposed. */
export function startHarmonyDesktop(): Dispose {
  const { bridge, nativeIds, captions, split, share } = getHarmonyDesktop();
  const follow = async (window: ShellWindow): Promise<void> => {
    if (window.role !== 'workspace') return;
    window.onClosed(() => captions.forget(window));
    const nativeId = await bridge.getHarmonyLastCreatedWindowId();
    if (!nativeId || window.isClosed) return;
    nativeIds.remember(window, nativeId);
    captions.enableHarmonyCaptionButtons(window);
    split.startMonitor();
  };
  void share.outgoing.removeLeftovers();
  for (const window of windowManager.getAll()) void follow(window);
  const stop = getShell().windows.onOpened((window) => void follow(window));
  if (process.env.DEVIZOVEV_OHOS_DATA_IN_USER_DIR === '1') void askForUserDirectory();
  return () => {
    stop();
    split.stopMonitor();
    share.dispose();
  };
}

/** Without the permission, the application runs with empty data while the user's data is in the user directory. */
async function askForUserDirectory(): Promise<void> {
  const { permissions } = getHarmonyDesktop();
  for (;;) {
    await permissions.focusMainWindowForDialog();
    const choice = await getShell().dialogs.message(windowManager.getMainWindow() ?? null, {
      kind: 'warning',
      text: t('desktop.userDirectory.denied'),
      detail: t('desktop.userDirectory.guide'),
      buttons: [
        t('desktop.userDirectory.openSettings'),
        t('desktop.userDirectory.restart'),
        t('desktop.userDirectory.later'),
      ],
    });
    if (choice === 1) await permissions.requestHarmonyRestart();
    if (choice !== 0) return;
    permissions.jumpToAppInfoSettings();
  }
}
