import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'oldData',
    phase: 'delayed',
    wokenBy: 'row: data that all accounts of the computer once shared',
    after: ['chatSessions'],
    start: async () => (await import('./start.ts')).startSelectiveMigration(),
  },
];
