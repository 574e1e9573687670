import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { NewTaskItem } from './new-task-item.tsx';
import { NewTaskView } from './new-task-view.tsx';

export const homeContribution: WorkbenchContribution = {
  id: 'workbench.contrib.home',
  activate: () =>
    commandRegistry.register(
      RENDERER_COMMANDS.TASK_NEW,
      () => mainNavigation.navigate({ type: 'new-chat' }),
      { title: 'workbench.newTask', shortcut: 'mod+n' },
    ),
  render: { 'sidebar-actions': NewTaskItem },
  views: { 'new-chat': NewTaskView },
};
