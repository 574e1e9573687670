import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'desktopPresence',
    phase: 'post-window',
    wokenBy: 'event: a task that needs the user',
    after: ['chatSessions'],
    start: async () => (await import('./start.ts')).startDesktopPresence(),
  },
  {
    name: 'trayIcon',
    phase: 'idle',
    wokenBy: 'event: a desktop with a tray',
    after: ['desktopPresence'],
    start: async () => (await import('./start.ts')).startTrayIcon(),
  },
  {
    name: 'diskSpace',
    phase: 'idle',
    wokenBy: 'time: the next check of the disk',
    start: async () =>
      (await import('./notifications/disk-space-monitor.ts')).startDiskSpaceMonitor(),
  },
  {
    name: 'globalShortcuts',
    phase: 'idle',
    wokenBy: 'event: a pressed shortcut',
    start: async () => (await import('./shortcuts/start.ts')).startGlobalShortcuts(),
  },
];
