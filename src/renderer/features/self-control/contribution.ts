import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { selfControlConnectorName } from '#shared/app-connectors/self-control-tools.ts';
import { AgentQuestions } from './agent-questions.tsx';

/** Lets agents operate the window, and lets the user decide about it. */
export const selfControlContribution: WorkbenchContribution = {
  id: 'workbench.contrib.selfControl',
  render: { 'global-dialogs': AgentQuestions },
  connectorSections: [
    {
      id: 'self-control',
      connectorIds: [selfControlConnectorName],
      component: lazyWithTexts(() => import('./self-control-section.tsx')),
    },
  ],
};
