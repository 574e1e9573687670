import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'notificationCenter',
    phase: 'delayed',
    wokenBy: 'event: the service offers an inbox',
    start: async () => (await import('./start.ts')).startNotificationCenter(),
  },
];
