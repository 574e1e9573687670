import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'skillAnnouncements',
    phase: 'post-window',
    wokenBy: 'call: the page of the skills',
    start: async () => (await import('./start.ts')).startSkillAnnouncements(),
  },
];
