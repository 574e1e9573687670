import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'accountConnectors',
    phase: 'core',
    wokenBy: 'event: a sign-in',
    after: ['mcp'],
    start: async () => (await import('./start.ts')).startAccountConnectors(),
  },
  {
    name: 'browserRelay',
    phase: 'core',
    wokenBy: 'event: a sign-in',
    after: ['mcp'],
    start: async () => (await import('./browser-relay/start.ts')).startBrowserRelay(),
  },
  {
    name: 'systemConnectors',
    phase: 'core',
    wokenBy: 'event: a sign-in',
    after: ['mcp'],
    start: async () => (await import('./system-connectors.ts')).startSystemConnectors(),
  },
  {
    name: 'desktopControl',
    phase: 'idle',
    wokenBy: 'event: a sign-in',
    start: async () => (await import('./desktop-control/start.ts')).startDesktopControl(),
  },
];
