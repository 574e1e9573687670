import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'pages',
    phase: 'post-window',
    wokenBy: 'event: a changed rule of the organisation',
    after: ['chatSessions'],
    start: async () => (await import('./start.ts')).startPages(),
  },
  {
    name: 'pageTools',
    phase: 'turn',
    wokenBy: 'call: a turn',
    after: ['pages'],
    start: async () => (await import('./start.ts')).startPageTools(),
  },
];
