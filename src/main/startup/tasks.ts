import { isHarmony } from '#main/lib/system/entry-names.ts';
import { orderByDependencies, type StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';
import { buildValues } from '#shared/build-values.ts';
import * as declaredTasks from './declared-tasks.ts';

const isMacOrWindows = (): boolean => ['darwin', 'win32'].includes(process.platform);

/** The basic services, which others build on, and the tasks that wire several areas together. */
const basicTasks: StartupTask[] = [
  {
    name: 'tracking',
    phase: 'first-page',
    wokenBy: 'call: an event to report',
    start: async () =>
      (await import('#main/lib/observability/tracking-service.ts')).startTracking(),
  },
  {
    name: 'postLoginHooks',
    phase: 'first-page',
    wokenBy: 'event: a sign-in',
    start: async () => (await import('#main/auth/post-login/start.ts')).startPostLoginHooks(),
  },
  {
    name: 'accounts',
    phase: 'first-page',
    wokenBy: 'row: a stored sign-in',
    after: ['postLoginHooks'],
    start: async () => (await import('#main/auth/accounts.ts')).initAuthManager(),
  },
  {
    name: 'configService',
    // The page would show for a moment what the organisation hides.
    phase: 'first-page',
    wokenBy: 'event: a sign-in',
    after: ['accounts'],
    messages: {
      started: 'Config Service SDK started',
      failed: 'Failed to start Config Service SDK',
      failureLevel: 'warn',
    },
    start: async () => (await import('#main/lib/remote-config/start.ts')).initConfigService(),
  },
  {
    name: 'configConsumers',
    phase: 'core',
    wokenBy: 'event: a changed configuration',
    after: ['accounts'],
    start: async () => (await import('./config-consumers.ts')).startConfigConsumers(),
  },
  {
    name: 'httpdnsAccount',
    phase: 'core',
    wokenBy: 'event: a sign-in',
    start: async () => (await import('#main/lib/network/start.ts')).startHttpdnsAccountPolicy(),
  },
  {
    name: 'connectorPrograms',
    phase: 'core',
    wokenBy: 'call: a connector that starts a program',
    after: ['accounts'],
    start: async () => (await import('./connector-programs.ts')).followUserPath(),
  },
  {
    name: 'virtualMachine',
    phase: 'core',
    wokenBy: 'row: the chosen environment',
    after: ['mcp'],
    skipReason: () => (isMacOrWindows() ? undefined : 'Virtual machine skipped: not supported'),
    start: async () => (await import('./virtual-machine.ts')).startLinkedVirtualMachine(),
  },
  {
    name: 'memory',
    phase: 'core',
    wokenBy: 'event: a changed memory',
    after: ['chatSessions'],
    start: async () => (await import('./memory.ts')).startMemory(),
  },
  {
    name: 'accountServices',
    phase: 'core',
    wokenBy: 'event: a sign-in',
    after: ['accounts', 'chatSessions'],
    start: async () => (await import('./account-services.ts')).startAccountServices(),
  },
  {
    name: 'networkProbes',
    phase: 'post-window',
    wokenBy: 'event: a failed request',
    start: async () => (await import('#main/lib/network/probes/start.ts')).startAutoProbes(),
  },
  {
    name: 'sleep',
    phase: 'post-window',
    wokenBy: 'row: the setting that keeps the computer awake',
    start: async () => (await import('#main/lib/desktop/sleep/start.ts')).startSleepServices(),
  },
  {
    name: 'updates',
    phase: 'idle',
    wokenBy: 'time: the next check',
    after: ['accounts', 'chatSessions'],
    start: async () => (await import('./updates.ts')).startAppUpdates(),
  },
  {
    name: 'guestObservation',
    phase: 'post-window',
    wokenBy: 'event: a site that a window shows',
    start: async () =>
      (
        await import('#main/lib/desktop/window-services/guest-observation.ts')
      ).startGuestObservation(),
  },
  {
    name: 'timeZone',
    phase: 'post-window',
    wokenBy: 'event: a changed time zone',
    start: async () => (await import('#main/lib/system/time-zone.ts')).followTimeZone(),
  },
  {
    name: 'dynamicTexts',
    phase: 'delayed',
    wokenBy: 'time: every start',
    start: async () =>
      (await import('#main/lib/texts/api-error-translation.ts')).refreshApiErrorTexts(),
  },
  {
    name: 'skills',
    phase: 'post-window',
    wokenBy: 'event: a changed skill folder',
    start: async () => (await import('./skills.ts')).startSkills(),
  },
  {
    name: 'embeddedApps',
    phase: 'post-window',
    wokenBy: 'call: a method of an embedded web application',
    start: async () => (await import('./embedded-apps.ts')).connectEmbeddedApps(),
  },
  {
    name: 'extensionMarkets',
    phase: 'post-window',
    wokenBy: 'row: an unfinished installation',
    after: ['plugins', 'skills'],
    start: async () => (await import('./extension-markets.ts')).startExtensionMarkets(),
  },
  {
    name: 'knowledgeBases',
    phase: 'post-window',
    wokenBy: 'event: a sign-in',
    after: ['chatSessions'],
    start: async () => (await import('./knowledge-bases.ts')).startLinkedKnowledgeBases(),
  },
  {
    name: 'messageIndex',
    phase: 'post-window',
    wokenBy: 'row: a message without an index entry',
    start: async () =>
      (await import('#main/lib/data/messages/search-index.ts')).startMessageIndexing(),
  },
  {
    name: 'hostRuntimes',
    phase: 'post-window',
    wokenBy: 'call: a command of an agent',
    skipReason: () =>
      isMacOrWindows() ? undefined : 'Host runtimes skipped: not macOS or Windows',
    start: async () => {
      const { startHostRuntimes } = await import('#main/lib/host-tools/start-runtimes.ts');
      const engines = await import('#main/lib/agent-engines/environment/runtime-environment.ts');
      return startHostRuntimes(engines.buildEngineProcessEnv);
    },
  },
  {
    name: 'dockIconRepair',
    phase: 'post-window',
    wokenBy: 'time: the first start',
    skipReason: () =>
      process.platform === 'darwin' ? undefined : 'Dock repair skipped: not macOS',
    start: async () =>
      (await import('#main/lib/desktop/mac-maintenance.ts')).repairDockIconCacheOnce(),
  },
  {
    name: 'settingsHeartbeat',
    phase: 'delayed',
    wokenBy: 'time: a minute after the start, then daily',
    messages: {
      started: 'Settings heartbeat scheduled',
      failed: 'Settings heartbeat initialization failed',
      failureLevel: 'warn',
    },
    start: async () =>
      (
        await import('#main/lib/diagnostics/usage-reports/settings-heartbeat.ts')
      ).startSettingsHeartbeat(),
  },
  {
    name: 'harmonyDesktop',
    phase: 'post-window',
    wokenBy: 'event: a changed window',
    skipReason: () => (isHarmony() ? undefined : 'HarmonyOS desktop skipped: not HarmonyOS'),
    start: async () => (await import('#main/lib/desktop/harmony/start.ts')).startHarmonyDesktop(),
  },
  {
    name: 'windowsRegistration',
    phase: 'idle',
    wokenBy: 'time: every start',
    skipReason: () =>
      process.platform === 'win32' && buildValues.isPackaged
        ? undefined
        : 'Windows registration skipped: not installed on Windows',
    start: async () =>
      (await import('#main/lib/desktop/windows-shell/start.ts')).registerWithWindows(),
  },
  {
    name: 'linkRegistration',
    phase: 'idle',
    wokenBy: 'event: an opened link',
    start: async () =>
      (await import('#main/lib/desktop/deep-links/start.ts')).startLinkRegistration(),
  },
  {
    name: 'legacyMessages',
    phase: 'idle',
    wokenBy: 'row: a message in an earlier format',
    start: async () =>
      (await import('#main/lib/data/messages/legacy-backfill.ts')).startLegacyBackfill(),
  },
  {
    name: 'unfinishedWrites',
    phase: 'idle',
    wokenBy: 'time: every start',
    start: async () =>
      (await import('#main/lib/data/paths/unfinished-writes.ts')).removeUnfinishedWrites(),
  },
];

/**
 * The application's services. They are disposed in the reverse order of their dependencies. A task only loads and calls
 * the start function of its area, so a skipped one costs nothing.
 */
export const startupTasks = orderByDependencies([
  ...basicTasks,
  ...Object.values(declaredTasks).flat(),
]);
