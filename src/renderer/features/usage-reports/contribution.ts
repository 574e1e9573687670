import { EyeOff } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import { reportDesktopPerformance } from '#renderer/platform/desktop/performance-reports.ts';
import { afterFirstDrawing } from '#renderer/platform/desktop/first-drawing.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';

export const usageReportsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.usage-reports',
  activate: () => afterFirstDrawing(reportDesktopPerformance),
  settingsPages: [
    {
      id: 'usage-data',
      group: 'advanced',
      title: 'usageReports.title',
      icon: EyeOff,
      settings: ['usageReports.switch', 'usageReports.address', 'usageReports.logs'],
      keywords: { 'usageReports.switch': 'usageReports.keywords' },
      component: lazyWithTexts(() => import('./usage-data-page.tsx')),
    },
  ],
};
