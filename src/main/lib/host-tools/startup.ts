import { isHarmony } from '#main/lib/system/entry-names.ts';
import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'hostTools',
    phase: 'core',
    wokenBy: 'time: every start cleans up old output',
    start: async () => (await import('./host-tools.ts')).startHostTools(),
  },
  {
    name: 'sandbox',
    phase: 'core',
    wokenBy: 'call: a command of an agent',
    after: ['accounts'],
    start: async () => (await import('./sandbox/start.ts')).startSandbox(),
  },
  {
    name: 'sandboxTools',
    phase: 'turn',
    wokenBy: 'call: a turn',
    after: ['sandbox'],
    start: async () => (await import('./sandbox/start.ts')).startSandboxTools(),
  },
  {
    name: 'sandboxHost',
    phase: 'post-window',
    wokenBy: 'event: a changed gate',
    after: ['sandbox'],
    start: async () => (await import('./sandbox/start.ts')).prepareSandboxHost(),
  },
  {
    name: 'skillTrash',
    phase: 'core',
    wokenBy: 'call: a skill that is deleted',
    start: async () => (await import('./start-tools.ts')).startSkillTrash(),
  },
  {
    name: 'agentTools',
    phase: 'turn',
    wokenBy: 'call: a turn',
    after: ['taskTools'],
    start: async () => (await import('./start-tools.ts')).startAgentTools(),
  },
  {
    name: 'widgetTools',
    phase: 'turn',
    wokenBy: 'call: a turn',
    after: ['agentTools'],
    messages: {
      started: 'Widget tools registered',
      failed: 'Widget tools registration failed',
    },
    start: async () => (await import('./start-tools.ts')).initWidgetTools(),
  },
  {
    name: 'ohosTools',
    phase: 'post-window',
    wokenBy: 'call: a command of an agent',
    skipReason: () => (isHarmony() ? undefined : 'Tool bridge skipped: not HarmonyOS'),
    start: async () => (await import('./start-harmony-tools.ts')).startOhosTools(),
  },
];
