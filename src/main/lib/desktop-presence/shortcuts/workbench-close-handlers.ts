import * as z from 'zod';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import { WorkbenchCloseRequests } from './workbench-close-request.ts';

export const workbenchCloseRequests = new WorkbenchCloseRequests<ShellWindow>({
  showMessage: (window, options) => getShell().dialogs.message(window, options),
  t,
  log: createCategoryLogger('WorkbenchClose'),
});

let hotkeys: readonly string[] = [];

/** Returns the keybindings that close a tab, as the pages have reported them. */
export function getCloseTabHotkeys(): readonly string[] {
  return hotkeys;
}

/** Serves the requests with which pages close tabs and windows. */
export function registerWorkbenchCloseHandlers(): void {
  desktopApiIpc.handle(
    'workbench:set-close-hotkeys',
    z.tuple([z.array(z.string())]),
    (_from, next) => void (hotkeys = next),
  );
  desktopApiIpc.handle(
    'workbench:answer-close',
    z.tuple([z.string(), z.boolean()]),
    (_from, requestId, isClosed) => workbenchCloseRequests.answer(requestId, isClosed),
  );
  desktopApiIpc.handle('workbench:close-window', z.tuple([]), async ({ window }) => {
    await window.close();
  });
}
