import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'demoTasks',
    phase: 'post-window',
    wokenBy: 'call: the promotion',
    start: async () => (await import('./start.ts')).startDemoTasks(),
  },
];
