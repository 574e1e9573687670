import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'artifactSpace',
    phase: 'post-window',
    wokenBy: 'event: a file that a turn has made',
    after: ['chatSessions'],
    start: async () => (await import('./start.ts')).startArtifactSpace(),
  },
];
