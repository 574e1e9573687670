import { createRequire } from 'node:module';
import path from 'node:path';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { noShortcut } from '#shared/quick-pick.ts';
import { getQuickPick } from '../quick-pick/quick-pick.ts';
import { accessibilityPermission } from './accessibility-permission.ts';
import { GlobalInputHook } from './global-input-hook.ts';
import { GlobalKeyboardListener, type MacKeyboardMonitor } from './global-keyboard-listener.ts';
import { QuickPickShortcut } from './quick-pick-shortcut.ts';
import { shortcutRecording } from './shortcut-recording.ts';
import {
  doubleTapModifierSetting,
  doubleTapThresholdSetting,
  quickPickShortcutOnSetting,
  quickPickShortcutSetting,
} from './shortcut-settings.ts';

let services: ReturnType<typeof createGlobalShortcuts> | undefined;

/** Returns the services behind the shortcuts that work in any program. */
export function getGlobalShortcuts() {
  services ??= createGlobalShortcuts();
  return services;
}

function createGlobalShortcuts() {
  const { shortcuts } = getShell();
  const log = createCategoryLogger('GlobalShortcuts');
  const { platform } = process;
  const hook = new GlobalInputHook({ watchKeys: (listener) => shortcuts.watchKeys(listener), log });
  const keyboard = new GlobalKeyboardListener({
    platform,
    loadModule: () =>
      createRequire(import.meta.url)(
        path.join(applicationDirectory(), 'resources/bin/fn_key_tap.node'),
      ) as Partial<MacKeyboardMonitor>,
    hook,
    log,
  });
  const quickPick = new QuickPickShortcut({
    register: (...shortcut) => shortcuts.register(...shortcut),
    keyboard,
    recording: shortcutRecording,
    hasAccessibilityPermission: accessibilityPermission.isGranted,
    settings: {
      readShortcut: () =>
        getSetting(quickPickShortcutOnSetting) ? getSetting(quickPickShortcutSetting) : noShortcut,
      readSavedShortcut: () => getSetting(quickPickShortcutSetting),
      writeShortcut(shortcut) {
        const isOn = shortcut !== noShortcut;
        if (isOn) setSetting(quickPickShortcutSetting, shortcut);
        setSetting(quickPickShortcutOnSetting, isOn);
      },
      readDoubleTap: () => ({
        modifier: getSetting(doubleTapModifierSetting),
        thresholdMs: getSetting(doubleTapThresholdSetting),
      }),
    },
    toggleQuickPick: () => getQuickPick().toggle(),
    log,
  });
  return { hook, quickPick };
}
