import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'securityCenter',
    phase: 'core',
    wokenBy: 'event: an approval or a review',
    after: ['accounts'],
    start: async () => (await import('./start.ts')).startSecurityCenter(),
  },
];
