import { getDefaultStore } from 'jotai';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import {
  isDrawerOpenAtom,
  isNarrowWindow,
  isSidebarShownAtom,
} from '#renderer/platform/workbench/sidebar-state.ts';
import { EditMenu } from './edit-menu.tsx';

export const frameContribution: WorkbenchContribution = {
  id: 'workbench.contrib.frame',
  activate: () =>
    commandRegistry.register(RENDERER_COMMANDS.SIDEBAR_TOGGLE, toggleSidebar, {
      title: 'workbench.toggleSidebar',
      shortcut: 'mod+b',
    }),
  render: { 'global-dialogs': EditMenu },
};

function toggleSidebar(): void {
  const store = getDefaultStore();
  const isShown = isNarrowWindow() ? isDrawerOpenAtom : isSidebarShownAtom;
  store.set(isShown, !store.get(isShown));
}
