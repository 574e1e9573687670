import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'pages',
    phase: 'post-window',
    after: ['chatSessions'],
    start: async () => (await import('./start.ts')).startPages(),
  },
];
