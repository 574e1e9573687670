import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'rewards',
    phase: 'post-window',
    wokenBy: 'event: a reward in the remote configuration',
    start: async () => (await import('./start.ts')).startRewards(),
  },
  {
    name: 'marketingTaskReports',
    phase: 'delayed',
    wokenBy: 'event: a task centre in the remote configuration',
    after: ['chatSessions'],
    start: async () => (await import('./start.ts')).startTaskReports(),
  },
];
