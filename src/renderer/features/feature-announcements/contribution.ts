import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { afterStart } from './after-start.tsx';

/** Shows what the service announces. Without a configuration, that is nothing. */
export const featureAnnouncementsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.featureAnnouncements',
  render: {
    'global-dialogs': afterStart(lazyWithTexts(() => import('./startup-announcement.tsx'))),
    'home-notices': afterStart(lazyWithTexts(() => import('./home-notices.tsx'))),
    'sidebar-footer': afterStart(lazyWithTexts(() => import('./sidebar-notices.tsx'))),
    'extension-page-banner': lazyWithTexts(() => import('./page-banners.tsx')),
  },
};
