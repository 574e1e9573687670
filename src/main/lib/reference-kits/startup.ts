import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'referenceKitTools',
    phase: 'turn',
    wokenBy: 'call: a turn of the e-commerce edition',
    after: ['chatSessions'],
    start: async () => (await import('./agent/start.ts')).startReferenceKitTools(),
  },
];
