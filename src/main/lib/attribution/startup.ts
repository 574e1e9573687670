import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';
import { buildValues } from '#shared/build-values.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'growthAttribution',
    phase: 'delayed',
    wokenBy: 'time: the first start of an installation whose growth service is known',
    start: async () => {
      // Only installed packages report, so that nothing else loads the reporter.
      if (!buildValues.isPackaged) return;
      const { getGrowthQueryEndpoint } = await import('./endpoints.ts');
      if (getGrowthQueryEndpoint()) {
        return (await import('./start.ts')).startGrowthAttribution();
      }
    },
  },
];
