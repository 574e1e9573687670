import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'delegationRules',
    phase: 'core',
    wokenBy: 'call: a turn that another task has started',
    after: ['chatSessions'],
    start: async () => (await import('./start.ts')).startDelegationRules(),
  },
  {
    name: 'taskTools',
    phase: 'turn',
    wokenBy: 'call: a turn',
    after: ['chatSessions'],
    start: async () => (await import('./start.ts')).startTaskTools(),
  },
];
