import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';
import { buildValues } from '#shared/build-values.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'appScreens',
    phase: 'core',
    wokenBy: 'event: the remote switch of the application platform',
    after: ['accounts'],
    start: async () => (await import('./market/apps-flag.ts')).exposeAppsFlag(),
  },
  {
    name: 'applications',
    phase: 'post-window',
    wokenBy: 'row: an installed application',
    after: ['mcp'],
    start: async () => (await import('./start.ts')).startApplications(),
  },
  {
    name: 'installAppTool',
    phase: 'turn',
    wokenBy: 'call: a turn',
    after: ['applications'],
    start: async () => (await import('./build/start.ts')).startInstallAppTool(),
  },
  {
    name: 'packageAssociation',
    phase: 'idle',
    wokenBy: 'time: every start',
    skipReason: () =>
      process.platform === 'win32' && buildValues.isPackaged
        ? undefined
        : 'Registration of packages skipped: not installed on Windows',
    start: async () =>
      (await import('./market/windows-association.ts')).ensureWindowsNkappAssociation(),
  },
];
