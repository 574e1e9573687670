import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';
import { buildValues } from '#shared/build-values.ts';
import { IS_LOCAL_IDENTITY_CRON_ENABLED } from '#shared/identity-phase.ts';

const skipReason = (): string | undefined =>
  buildValues.isCronEnabled && IS_LOCAL_IDENTITY_CRON_ENABLED
    ? undefined
    : 'CronScheduler disabled by feature flag';

export const startupTasks: StartupTask[] = [
  {
    name: 'cronScheduler',
    phase: 'post-window',
    wokenBy: 'row: a scheduled task',
    after: ['chatSessions'],
    skipReason,
    start: async () => (await import('./start.ts')).startScheduledTasks(),
  },
  {
    name: 'cronTool',
    phase: 'turn',
    wokenBy: 'call: a turn',
    after: ['cronScheduler'],
    skipReason,
    start: async () => (await import('./start.ts')).startCronTool(),
  },
];
