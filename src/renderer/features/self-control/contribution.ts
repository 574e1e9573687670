import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { selfControlConnectorName } from '#shared/app-connectors/self-control-tools.ts';
import { PreferenceUpdates } from './preference-updates.tsx';

/** Lets agents change the window's preferences, and lets the user switch that off. */
export const selfControlContribution: WorkbenchContribution = {
  id: 'workbench.contrib.selfControl',
  render: { 'global-dialogs': PreferenceUpdates },
  connectorSections: [
    {
      id: 'self-control',
      connectorIds: [selfControlConnectorName],
      component: lazyWithTexts(() => import('./self-control-section.tsx')),
    },
  ],
};
