import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'inAppBrowser',
    phase: 'post-window',
    wokenBy: 'row: an open tab',
    after: ['chatSessions'],
    start: async () => (await import('./start.ts')).startInAppBrowser(),
  },
];
