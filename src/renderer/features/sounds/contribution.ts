import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { SoundSection, TaskSounds } from './task-sounds.tsx';

export const soundsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.sounds',
  render: { 'global-dialogs': TaskSounds },
  settingsSections: [{ id: 'sounds', page: 'preferences', component: SoundSection }],
};
