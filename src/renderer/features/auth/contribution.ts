import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { AccountMenu } from './account-menu.tsx';

export const authContribution: WorkbenchContribution = {
  id: 'workbench.contrib.auth',
  render: { 'sidebar-footer': AccountMenu },
};
