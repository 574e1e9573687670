import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'partnerScreens',
    phase: 'post-window',
    wokenBy: 'event: a profile that names the site of a partner',
    start: async () => (await import('./partners/start.ts')).exposePartnerFlags(),
  },
  {
    name: 'workbenchScreens',
    phase: 'core',
    wokenBy: 'event: the remote switch of the market of workbenches',
    after: ['accounts'],
    start: async () =>
      (await import('./workbenches/packages/workbenches-flag.ts')).exposeWorkbenchesFlag(),
  },
  {
    name: 'workbenchRuntimes',
    phase: 'post-window',
    wokenBy: 'call: the installation of a workbench, or a page of one',
    start: async () => (await import('./workbenches/runtime/start.ts')).startWorkbenchRuntimes(),
  },
  {
    name: 'workbenchTurns',
    phase: 'turn',
    wokenBy: 'row: a task with a workbench',
    start: async () => (await import('./workbenches/runtime/start.ts')).startWorkbenchTurns(),
  },
  {
    name: 'businessPages',
    phase: 'post-window',
    wokenBy: 'event: a rule that links belong to business pages',
    after: ['chatSessions', 'inAppBrowser'],
    start: async () => (await import('./standard-web/start.ts')).startStandardWeb(),
  },
  {
    name: 'appViewSignOn',
    phase: 'post-window',
    wokenBy: 'call: a view of an application that shows a site signed in',
    async start() {
      const { provideViewSignOn } = await import('#main/lib/apps/views/view-sign-on.ts');
      return provideViewSignOn(async (view) => {
        const { signInAppViewFrames } = await import('./sign-on/sign-on.ts');
        await signInAppViewFrames(view);
      });
    },
  },
  {
    name: 'embeddedAppSessions',
    phase: 'post-window',
    wokenBy: 'event: a profile that keeps web applications signed in',
    after: ['accounts'],
    start: async () =>
      (await import('./embedded-apps/session-refresh/start.ts')).startSessionRefresh(),
  },
  {
    name: 'forms',
    phase: 'turn',
    wokenBy: 'event: a tool call that is answered with a form',
    start: async () => (await import('./forms/forms.ts')).startForms(),
  },
];
