import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'dataImport',
    phase: 'delayed',
    wokenBy: 'call: the page of the data import',
    after: ['chatSessions'],
    start: async () => (await import('./start.ts')).startDataImport(),
  },
];
