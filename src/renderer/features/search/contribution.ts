import { getDefaultStore } from 'jotai';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { SearchHost } from './search-host.tsx';
import { SearchItem } from './search-item.tsx';
import { isSearchOpenAtom } from './search-state.ts';

export const searchContribution: WorkbenchContribution = {
  id: 'workbench.contrib.search',
  activate: () =>
    commandRegistry.register(
      RENDERER_COMMANDS.SEARCH_OPEN,
      () => getDefaultStore().set(isSearchOpenAtom, true),
      { title: 'search.open', shortcut: 'mod+k' },
    ),
  render: { 'sidebar-actions': SearchItem, 'global-dialogs': SearchHost },
};
