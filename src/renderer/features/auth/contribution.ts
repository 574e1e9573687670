import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { AccountMenu } from './account-menu.tsx';
import { AuthDialogs } from './auth-dialogs.tsx';
import { followForceLogoutNotices } from './force-logout-dialog.tsx';
import { openRenameDialog } from './rename-dialog.tsx';

export const authContribution: WorkbenchContribution = {
  id: 'workbench.contrib.auth',
  activate() {
    const stopFollowing = followForceLogoutNotices();
    const unregister = commandRegistry.register(RENDERER_COMMANDS.ACCOUNT_RENAME, openRenameDialog);
    return () => {
      unregister();
      stopFollowing();
    };
  },
  render: { 'sidebar-footer': AccountMenu, 'global-dialogs': AuthDialogs },
};
