import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { QuickPickWindow } from './quick-pick-window.ts';

let quickPick: QuickPickWindow | undefined;

export function getQuickPick(): QuickPickWindow {
  const { windows, screens } = getShell();
  quickPick ??= new QuickPickWindow({ windows, screens, log: createCategoryLogger('QuickPick') });
  return quickPick;
}
