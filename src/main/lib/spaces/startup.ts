import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'spaceScreens',
    phase: 'core',
    wokenBy: 'event: a sign-in to an account of an organisation',
    after: ['accounts'],
    start: async () => (await import('./space-flags.ts')).exposeSpaceFlags(),
  },
  {
    name: 'spaceDrives',
    phase: 'post-window',
    wokenBy: 'call: a file of a space',
    after: ['accounts'],
    start: async () => (await import('./drive/start.ts')).startSpaceDrives(),
  },
  {
    name: 'collaboration',
    phase: 'post-window',
    wokenBy: 'row: a message to a space that is not delivered',
    after: ['accounts'],
    start: async () => (await import('./collaboration/start.ts')).startCollaboration(),
  },
];
