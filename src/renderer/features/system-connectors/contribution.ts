import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { appleConnectorIds, getApplePoolName } from '#shared/app-connectors/apple.ts';

/** Connects agents with the system's applications, and other programs with this one. */
export const systemConnectorsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.systemConnectors',
  connectorSections: [
    {
      id: 'apple',
      connectorIds: ['apple', ...appleConnectorIds.map(getApplePoolName)],
      component: lazyWithTexts(() => import('./apple-section.tsx')),
    },
  ],
  settingsSections: [
    {
      id: 'desktop-control',
      page: 'developer',
      settings: ['desktopControl.title'],
      component: lazyWithTexts(() => import('./desktop-control-section.tsx')),
    },
  ],
};
