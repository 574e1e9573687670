import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'shopsFlag',
    phase: 'post-window',
    wokenBy: 'event: a merchant gateway in the remote configuration',
    start: async () => (await import('./start.ts')).startShopsFlag(),
  },
];
