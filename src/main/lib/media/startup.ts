import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'mediaGeneration',
    phase: 'turn',
    wokenBy: 'call: a turn',
    start: async () => (await import('./start.ts')).startMediaGeneration(),
  },
];
