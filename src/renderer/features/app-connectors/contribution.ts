import { Globe } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { browserConnectorName } from '#shared/app-connectors/browser-relay.ts';
import {
  googleProviderName,
  microsoft365ProviderName,
} from '#shared/app-connectors/worker-protocol.ts';
import { useGoogleMarketEntry, useMicrosoftMarketEntry } from './accounts/market-entries.ts';
import { useBrowserTabItems } from './browser/browser-tab-items.ts';
import { BrowserTabRequests } from './browser/browser-tab-requests.tsx';

export const appConnectorsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.appConnectors',
  connectorSections: [
    {
      id: 'accounts',
      connectorIds: ['ms365', googleProviderName, microsoft365ProviderName],
      component: lazyWithTexts(() => import('./accounts/account-section.tsx')),
    },
    {
      id: 'browser',
      connectorIds: ['browser', browserConnectorName],
      component: lazyWithTexts(() => import('./browser/browser-section.tsx')),
    },
  ],
  connectorPages: [
    {
      id: 'google',
      component: lazyWithTexts(() => import('./accounts/google-page.tsx')),
      useMarketEntry: useGoogleMarketEntry,
    },
    {
      id: 'ms365',
      component: lazyWithTexts(() => import('./accounts/microsoft-page.tsx')),
      useMarketEntry: useMicrosoftMarketEntry,
    },
  ],
  composerSections: [
    {
      id: 'browser-tabs',
      title: 'browser.openTabs',
      icon: Globe,
      menus: ['mention', 'plus'],
      useItems: useBrowserTabItems,
    },
  ],
  render: { 'global-dialogs': BrowserTabRequests },
};
