import { disposeAll } from '#shared/async/disposable.ts';
import { getDefaultStore } from 'jotai';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { firstMessageAtom } from './first-message.ts';
import { NewTaskItem } from './new-task-item.tsx';
import { NewTaskView } from './new-task-view.tsx';
import { suggestedTextAtom } from './suggested-text.ts';

export const homeContribution: WorkbenchContribution = {
  id: 'workbench.contrib.home',
  activate() {
    const ends = [
      commandRegistry.register(
        RENDERER_COMMANDS.TASK_NEW,
        (text?: string) => {
          if (text) getDefaultStore().set(suggestedTextAtom, text);
          mainNavigation.navigate({ type: 'new-chat' });
        },
        { title: 'workbench.newTask', shortcut: 'mod+n' },
      ),
      commandRegistry.register(RENDERER_COMMANDS.TASK_START, (text: string) => {
        getDefaultStore().set(firstMessageAtom, text);
        mainNavigation.navigate({ type: 'new-chat' });
      }),
    ];
    return () => disposeAll(ends);
  },
  render: { 'sidebar-actions': NewTaskItem },
  views: { 'new-chat': NewTaskView },
};
