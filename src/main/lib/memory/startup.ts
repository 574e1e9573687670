import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';
import { IS_LOCAL_IDENTITY_MEMORY_ENABLED } from '#shared/identity-phase.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'cloudMemory',
    phase: 'core',
    wokenBy: 'event: a sign-in',
    after: ['accounts', 'engines', 'memory'],
    start: async () => (await import('./cloud/start.ts')).startCloudMemory(),
  },
  {
    name: 'reflection',
    phase: 'post-window',
    wokenBy: 'time: the next tidying of the memory',
    after: ['turnAwareness'],
    messages: {
      started: 'Reflection scheduler started',
      failed: 'Reflection scheduler initialization failed',
    },
    skipReason: () =>
      IS_LOCAL_IDENTITY_MEMORY_ENABLED ? undefined : 'Reflection skipped: awareness not enabled',
    start: async () => (await import('./reflection/reflection.ts')).initReflection(),
  },
];
