import { disposeAll } from '#shared/async/disposable.ts';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { SidebarList } from './sidebar-list.tsx';
import { TaskHeaderWithMenu } from './task-header.tsx';
import { TaskStatisticsHost } from './task-statistics-host.tsx';

const PutAwayView = lazyWithTexts(() => import('./put-away-view.tsx'));

export const sidebarContribution: WorkbenchContribution = {
  id: 'workbench.contrib.sidebar',
  activate: () => {
    const { ARCHIVE_OPEN, TRASH_OPEN } = RENDERER_COMMANDS;
    const ends = [
      commandRegistry.register(ARCHIVE_OPEN, () => mainNavigation.navigate({ type: 'archive' }), {
        title: 'putAway.archive',
      }),
      commandRegistry.register(TRASH_OPEN, () => mainNavigation.navigate({ type: 'trash' }), {
        title: 'putAway.trash',
        keywords: 'putAway.trash.keywords',
      }),
    ];
    return () => disposeAll(ends);
  },
  render: {
    sidebar: SidebarList,
    'task-header': TaskHeaderWithMenu,
    'global-dialogs': TaskStatisticsHost,
  },
  views: { archive: PutAwayView, trash: PutAwayView },
};
