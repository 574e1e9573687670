import { getDefaultStore } from 'jotai';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { closeActiveTab } from '#renderer/platform/tasks/active-tab.ts';
import { hotkeysOf, shortcutSettingsAtom } from '#renderer/platform/workbench/shortcut-settings.ts';

const command = RENDERER_COMMANDS.TAB_CLOSE;

/** Closes tabs with a hotkey, also while the user types in an embedded web page. */
export const closeTabContribution: WorkbenchContribution = {
  id: 'workbench.contrib.close-tab',
  activate() {
    const log = createPageLogger('CloseTab');
    const report = (error: unknown): void =>
      log.warn('Failed to reach the main process', { error: String(error) });
    const disposals = [
      commandRegistry.register(
        command,
        async () => {
          if (!closeActiveTab()) await getDesktopApi().closeWindow?.();
        },
        { title: 'panel.closeTab', shortcut: 'mod+w' },
      ),
      getDesktopApi().onWorkbenchCloseRequested?.(({ requestId }) => {
        getDesktopApi().answerWorkbenchClose?.(requestId, closeActiveTab()).catch(report);
      }),
    ];
    const reportHotkeys = (): void => {
      const hotkeys = Object.values(hotkeysOf(command)).filter((keys) => keys !== undefined);
      getDesktopApi().setCloseHotkeys?.(hotkeys).catch(report);
    };
    reportHotkeys();
    disposals.push(getDefaultStore().sub(shortcutSettingsAtom, reportHotkeys));
    return () => disposals.forEach((dispose) => dispose?.());
  },
};
