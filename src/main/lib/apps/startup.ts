import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'appScreens',
    phase: 'core',
    wokenBy: 'event: the remote switch of the application platform',
    after: ['accounts'],
    start: async () => (await import('./market/apps-flags.ts')).exposeAppsFlags(),
  },
  {
    name: 'applications',
    phase: 'post-window',
    wokenBy: 'row: an installed application',
    after: ['mcp'],
    start: async () => (await import('./start.ts')).startApplications(),
  },
];
