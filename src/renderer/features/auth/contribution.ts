import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { AccountMenu } from './account-menu.tsx';
import { RenameDialogHost } from './rename-dialog.tsx';

export const authContribution: WorkbenchContribution = {
  id: 'workbench.contrib.auth',
  render: { 'sidebar-footer': AccountMenu, 'global-dialogs': RenameDialogHost },
};
