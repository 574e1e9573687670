import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';

/** Shows how the examples of a campaign were made. */
export const demoTasksContribution: WorkbenchContribution = {
  id: 'workbench.contrib.demoTasks',
  render: { 'task-replay': lazyWithTexts(() => import('./replay-view.tsx')) },
};
