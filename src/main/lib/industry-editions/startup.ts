import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'ecommerceFlag',
    phase: 'post-window',
    wokenBy: 'event: a change of the app mode',
    start: async () => (await import('./ecommerce.ts')).startEditionFlag(),
  },
];
