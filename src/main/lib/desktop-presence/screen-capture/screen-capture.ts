import { mkdir } from 'node:fs/promises';
import os from 'node:os';
import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { bringToFront, windowManager } from '#main/lib/desktop/window-manager.ts';
import { createCategoryLogger, getLogger } from '#main/lib/logging/logger.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import type { ScreenCaptureMode } from '#shared/screen-capture.ts';
import { accessibilityPermission } from '../shortcuts/accessibility-permission.ts';
import { shortcutRecording } from '../shortcuts/shortcut-recording.ts';
import { ZuvadezShortcut } from './zuvadez-shortcut.ts';
import { ZuvadezStdioClient } from './zuvadez-stdio-client.ts';

const ZUVADEZ_SHORTCUT_SETTING_KEY = 'zuvadezShortcutMode';

export const screenCaptureModeSchema: z.ZodType<ScreenCaptureMode> = z.enum([
  'none',
  'command-shift-2',
  'option-shift-s',
  'control-option-s',
]);

const screenCaptureModeSetting = defineSetting({
  key: ZUVADEZ_SHORTCUT_SETTING_KEY,
  schema: screenCaptureModeSchema,
  default: 'none',
  scope: 'device',
});

export function getScreenCaptureMode(): ScreenCaptureMode {
  return getSetting(screenCaptureModeSetting);
}

let screenCapture: ZuvadezShortcut | undefined;

export function getScreenCapture(): ZuvadezShortcut {
  screenCapture ??= new ZuvadezShortcut({
    platform: process.platform,
    kernelRelease: os.release(),
    settings: {
      readMode: getScreenCaptureMode,
      writeMode: (mode) => setSetting(screenCaptureModeSetting, mode),
    },
    hasAccessibilityPermission: accessibilityPermission.isGranted,
    register: (...shortcut) => getShell().shortcuts.register(...shortcut),
    isRecording: () => shortcutRecording.isRecording,
    async prepareComputerUse() {
      const { getComputerUseFiles } = await import('#main/lib/mcp/computer-use/start.ts');
      return getComputerUseFiles();
    },
    async prepareLogsDirectory() {
      const directory = getLogger().getSessionDirectory();
      await mkdir(directory, { recursive: true });
      return directory;
    },
    createClient: (...values) => new ZuvadezStdioClient(...values),
    findWindow: () => windowManager.getMainWindow(),
    bringToFront: (window) => bringToFront(window as ShellWindow, { retry: true }),
    log: createCategoryLogger('ScreenCapture'),
  });
  return screenCapture;
}
