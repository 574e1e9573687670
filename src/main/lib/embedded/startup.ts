import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'forms',
    phase: 'turn',
    wokenBy: 'event: a tool call that is answered with a form',
    start: async () => (await import('./presentations/forms.ts')).startForms(),
  },
];
