import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'engines',
    phase: 'core',
    wokenBy: 'event: a changed model or connector',
    after: ['accounts'],
    start: async () => (await import('./start.ts')).startEngines(),
  },
  {
    name: 'modelTools',
    phase: 'turn',
    wokenBy: 'call: a turn',
    after: ['agentTools'],
    start: async () => (await import('./auxiliary/start.ts')).startModelTools(),
  },
  {
    name: 'loginShell',
    phase: 'delayed',
    wokenBy: 'time: every start',
    start: async () =>
      (await import('./environment/login-shell.ts'))
        .getLoginShell()
        .preWarmDovriAgentSdkShellEnvironment('startup'),
  },
  {
    name: 'modelList',
    phase: 'delayed',
    wokenBy: 'time: every start',
    after: ['engines'],
    start: async () => (await import('./start.ts')).refreshModelListAfterStartup(),
  },
  {
    name: 'localModel',
    phase: 'delayed',
    wokenBy: 'row: a model that the user has installed',
    after: ['engines'],
    start: async () => (await import('./local-inference/exposure/start.ts')).startLocalInference(),
  },
  {
    name: 'orphanedEngines',
    phase: 'delayed',
    wokenBy: 'time: every start',
    start: async () =>
      (await import('./processes/engine-kernel.ts')).sweepOrphanedEngineProcesses(),
  },
];
