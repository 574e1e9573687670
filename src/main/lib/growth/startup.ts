import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';
import { buildValues } from '#shared/build-values.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'promotions',
    phase: 'post-window',
    wokenBy: 'event: a campaign in the remote configuration',
    start: async () => (await import('./promotion/start.ts')).startPromotions(),
  },
  {
    name: 'rewards',
    phase: 'post-window',
    wokenBy: 'event: a reward in the remote configuration',
    start: async () => (await import('./rewards/start.ts')).startRewards(),
  },
  {
    name: 'marketingTaskReports',
    phase: 'delayed',
    wokenBy: 'event: a task centre in the remote configuration',
    after: ['chatSessions'],
    start: async () => (await import('./rewards/start.ts')).startTaskReports(),
  },
  {
    name: 'growthAttribution',
    phase: 'delayed',
    wokenBy: 'time: the first start of an installation whose growth service is known',
    start: async () => {
      // Only installed packages report, so that nothing else loads the reporter.
      if (!buildValues.isPackaged) return;
      const { getGrowthQueryEndpoint } = await import('./attribution/endpoints.ts');
      if (getGrowthQueryEndpoint()) {
        return (await import('./attribution/start.ts')).startGrowthAttribution();
      }
    },
  },
  {
    name: 'brandMemory',
    phase: 'turn',
    wokenBy: 'call: a turn of the e-commerce edition',
    after: ['chatSessions'],
    start: async () => (await import('./brand/start.ts')).startBrandMemory(),
  },
  {
    name: 'dashboardTool',
    phase: 'turn',
    wokenBy: 'call: a turn of the e-commerce edition',
    after: ['chatSessions'],
    start: async () => (await import('./dashboards/start.ts')).startDashboardTool(),
  },
  {
    name: 'demoTasks',
    phase: 'post-window',
    wokenBy: 'call: the promotion',
    start: async () => (await import('./demo-tasks/start.ts')).startDemoTasks(),
  },
  {
    name: 'ecommerceFlag',
    phase: 'post-window',
    wokenBy: 'event: a change of the app mode',
    start: async () => (await import('./edition.ts')).startEditionFlag(),
  },
  {
    name: 'shopsFlag',
    phase: 'post-window',
    wokenBy: 'event: a merchant gateway in the remote configuration',
    start: async () => (await import('./shops/start.ts')).startShopsFlag(),
  },
  {
    name: 'skillAnnouncements',
    phase: 'post-window',
    wokenBy: 'call: the page of the skills',
    start: async () => (await import('./home/start.ts')).startSkillAnnouncements(),
  },
  {
    name: 'legacySlidesTemplates',
    phase: 'idle',
    wokenBy: 'time: the first start with this layout of the data',
    async start() {
      const { migrateLegacySlidesTemplates } =
        await import('./slides-templates/legacy-templates.ts');
      await migrateLegacySlidesTemplates();
    },
  },
  {
    name: 'slidesTemplateInstructions',
    phase: 'turn',
    wokenBy: 'event: a message with a slides template',
    after: ['chatSessions'],
    start: async () => (await import('./slides-templates/start.ts')).startSlidesTemplates(),
  },
  {
    name: 'referenceKitTools',
    phase: 'turn',
    wokenBy: 'call: a turn of the e-commerce edition',
    after: ['chatSessions'],
    start: async () => (await import('./reference-kits/agent/start.ts')).startReferenceKitTools(),
  },
];
