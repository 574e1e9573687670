import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';

/** The organisation's configuration adds the entries in the sidebar (`useSidebarEntries`). */
export const embeddedAppsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.embedded-apps',
  views: { 'embedded-app': lazyWithTexts(() => import('./embedded-app-view.tsx')) },
};
