import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { OpenWithButton, SaveAsButton } from './toolbar-actions.tsx';

export const fileActionsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.fileActions',
  viewerActions: [
    { id: 'open-with', component: OpenWithButton },
    { id: 'save-as', component: SaveAsButton },
  ],
};
