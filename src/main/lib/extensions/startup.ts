import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'enterpriseGuards',
    phase: 'core',
    wokenBy: 'call: a package that agents are offered',
    start: async () => (await import('./enterprise/guards.ts')).startEnterpriseGuards(),
  },
  {
    name: 'pluginRuntime',
    phase: 'core',
    wokenBy: 'event: a changed skill or plugin',
    after: ['accounts'],
    start: async () =>
      (await import('./plugin-runtime/active-plugin-runtime.ts')).startPluginRuntime(),
  },
  {
    name: 'enterpriseExtensions',
    phase: 'post-window',
    wokenBy: 'event: a sign-in to an organisation',
    after: ['skills'],
    start: async () => (await import('./enterprise/start.ts')).startEnterpriseExtensions(),
  },
  {
    name: 'extensionCapabilities',
    phase: 'turn',
    wokenBy: 'call: an agent that manages the application',
    start: async () => (await import('./capabilities/start.ts')).startExtensionCapabilities(),
  },
];
