import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';

export const turnFeedbackContribution: WorkbenchContribution = {
  id: 'workbench.contrib.turnFeedback',
  render: {
    'answer-actions': lazyWithTexts(() => import('./answer-feedback.tsx')),
    'product-actions': lazyWithTexts(() => import('./artifact-feedback.tsx')),
  },
};
