import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'promotions',
    phase: 'post-window',
    wokenBy: 'event: a campaign in the remote configuration',
    start: async () => (await import('./start.ts')).startPromotions(),
  },
];
