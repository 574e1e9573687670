import { getShell } from '#main/lib/desktop/shell.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { getQuickPick } from '../quick-pick/quick-pick.ts';
import { getScreenCapture } from '../screen-capture/screen-capture.ts';
import { accessibilityPermission } from './accessibility-permission.ts';
import { getGlobalShortcuts } from './global-shortcuts.ts';
import { startWorkbenchClose } from './workbench-close.ts';

/** Registers the shortcuts that work in any program, until disposed. */
export async function startGlobalShortcuts(): Promise<Dispose> {
  const { windows } = getShell();
  const { hook, quickPick } = getGlobalShortcuts();
  const followWindow = (window: ShellWindow): void => {
    window.onFocusChanged((isFocused) => {
      if (isFocused) void accessibilityPermission.onActivated();
    });
  };
  windows.all().forEach(followWindow);
  const stopFollowing = windows.onOpened(followWindow);
  void accessibilityPermission.onActivated();
  const stopFollowingPermission = accessibilityPermission.onChanged((isGranted) => {
    void quickPick.onAccessibilityChanged(isGranted);
    void getScreenCapture().onAccessibilityChanged(isGranted);
  });
  const stopWorkbenchClose = startWorkbenchClose();
  const stopQuickPick = await quickPick.start();
  await getScreenCapture().initZuvadezOnStartup();
  // Without a shortcut, the window opens only when something else asks for it.
  if (quickPick.getStatus().state === 'active') await getQuickPick().prepare();
  return () => {
    stopFollowing();
    stopFollowingPermission();
    stopWorkbenchClose();
    stopQuickPick();
    getScreenCapture().dispose();
    hook.dispose();
  };
}
