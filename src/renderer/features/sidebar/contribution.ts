import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { TaskList } from './task-list.tsx';

export const sidebarContribution: WorkbenchContribution = {
  id: 'workbench.contrib.sidebar',
  render: { sidebar: TaskList },
};
