import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'interruptedTurns',
    phase: 'core',
    wokenBy: 'row: an answer that was cut off',
    start: async () =>
      (await import('./mobile-remote/interrupted-turns.ts')).followInterruptedTurns(),
  },
  {
    name: 'mobileRemote',
    phase: 'post-window',
    wokenBy: 'row: the switch for remote access',
    after: ['chatSessions'],
    start: async () => (await import('./mobile-remote/mobile-remote.ts')).startMobileRemote(),
  },
  {
    name: 'phoneAccess',
    phase: 'post-window',
    wokenBy: 'event: a changed rule of the organisation',
    after: ['mobileRemote'],
    start: async () => (await import('./phone/phone-access.ts')).startPhoneAccess(),
  },
  {
    name: 'metadataSync',
    phase: 'post-window',
    wokenBy: 'row: the switch for remote access',
    after: ['mobileRemote'],
    start: async () => (await import('./metadata/metadata-sync.ts')).startMetadataSync(),
  },
  {
    name: 'sidebarOrder',
    phase: 'post-window',
    wokenBy: 'row: the switch for remote access',
    start: async () => (await import('./metadata/directory/follow-order.ts')).followSidebarOrder(),
  },
  {
    name: 'sessionReports',
    phase: 'delayed',
    wokenBy: 'event: a profile with session management',
    after: ['chatSessions'],
    start: async () => (await import('./session-reports/start.ts')).startSessionReports(),
  },
];
