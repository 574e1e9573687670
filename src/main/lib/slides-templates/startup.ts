import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'legacySlidesTemplates',
    phase: 'idle',
    wokenBy: 'time: the first start with this layout of the data',
    async start() {
      const { migrateLegacySlidesTemplates } = await import('./legacy-templates.ts');
      await migrateLegacySlidesTemplates();
    },
  },
  {
    name: 'slidesTemplateInstructions',
    phase: 'turn',
    wokenBy: 'event: a message with a slides template',
    after: ['chatSessions'],
    start: async () => (await import('./start.ts')).startSlidesTemplates(),
  },
];
