import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';
import { IS_LOCAL_IDENTITY_IM_ENABLED } from '#shared/identity-phase.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'imChannels',
    phase: 'post-window',
    wokenBy: 'row: an enabled channel',
    after: ['chatSessions'],
    messages: {
      started: 'IM Channels started',
      failed: 'Failed to start IM Channels',
      failureLevel: 'warn',
    },
    skipReason: () =>
      IS_LOCAL_IDENTITY_IM_ENABLED ? undefined : 'IM Channels skipped: not enabled',
    start: async () => (await import('./start.ts')).startImChannels(),
  },
];
