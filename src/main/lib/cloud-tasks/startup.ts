import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'cloudTasks',
    phase: 'delayed',
    wokenBy: 'row: a message to a background task that is not delivered',
    after: ['chatSessions'],
    start: async () => (await import('./service/resume.ts')).startCloudTasks(),
  },
];
