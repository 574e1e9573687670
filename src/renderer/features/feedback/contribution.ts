import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { openFeedback } from './dialog-state.ts';
import { FeedbackHost } from './feedback-host.tsx';
import { LoginFeedback } from './login-feedback.tsx';

export const feedbackContribution: WorkbenchContribution = {
  id: 'workbench.contrib.feedback',
  activate: () =>
    commandRegistry.register(RENDERER_COMMANDS.FEEDBACK_OPEN, openFeedback, {
      title: 'feedback.button.label',
      keywords: 'feedback.button.keywords',
    }),
  render: { 'global-dialogs': FeedbackHost, 'sign-in': LoginFeedback },
};
