import { getDefaultStore } from 'jotai';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import type { SidebarProject } from '#shared/sidebar/sidebar-records.ts';
import { editedProjectAtom, ProjectDialogHost } from './project-dialog-host.tsx';

export const projectsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.projects',
  activate: () =>
    commandRegistry.register(
      RENDERER_COMMANDS.PROJECT_EDIT,
      (project?: SidebarProject, onCreated?: (projectId: string) => void) =>
        getDefaultStore().set(editedProjectAtom, { project, onCreated }),
      { title: 'projects.new' },
    ),
  render: { 'global-dialogs': ProjectDialogHost },
};
