import { isHarmony } from '#main/lib/system/entry-names.ts';
import { orderByDependencies, type StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';
import { buildValues } from '#shared/build-values.ts';
import {
  IS_LOCAL_IDENTITY_CRON_ENABLED,
  IS_LOCAL_IDENTITY_IM_ENABLED,
  IS_LOCAL_IDENTITY_MEMORY_ENABLED,
} from '#shared/identity-phase.ts';
import * as declaredTasks from './declared-tasks.ts';

const isMacOrWindows = (): boolean => ['darwin', 'win32'].includes(process.platform);

/** The basic services, which others build on, and the tasks that wire several areas together. */
const basicTasks: StartupTask[] = [
  {
    name: 'tracking',
    phase: 'first-page',
    start: async () =>
      (await import('#main/lib/observability/tracking-service.ts')).startTracking(),
  },
  {
    name: 'postLoginHooks',
    phase: 'first-page',
    start: async () => (await import('#main/auth/post-login/start.ts')).startPostLoginHooks(),
  },
  {
    name: 'accounts',
    phase: 'first-page',
    after: ['postLoginHooks'],
    start: async () => (await import('#main/auth/accounts.ts')).initAuthManager(),
  },
  {
    name: 'configService',
    // The page would show for a moment what the organisation hides.
    phase: 'first-page',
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
    after: ['accounts'],
    start: async () => (await import('./config-consumers.ts')).startConfigConsumers(),
  },
  {
    name: 'httpdnsAccount',
    phase: 'core',
    start: async () => (await import('#main/lib/network/start.ts')).startHttpdnsAccountPolicy(),
  },
  {
    name: 'connectorGateways',
    phase: 'core',
    after: ['accounts'],
    start: async () =>
      (await import('#main/lib/mcp/gateway-providers/start.ts')).startGatewayProviders(),
  },
  {
    name: 'connectorPrograms',
    phase: 'core',
    after: ['accounts'],
    start: async () => (await import('./connector-programs.ts')).followUserPath(),
  },
  {
    name: 'mcp',
    phase: 'core',
    after: ['accounts', 'connectorGateways', 'connectorPrograms'],
    registers: ['mcpPool', 'mcpAdaptor'],
    start: async () => (await import('#main/lib/mcp/start.ts')).startMcp(),
  },
  {
    name: 'accountConnectors',
    phase: 'core',
    after: ['mcp'],
    start: async () => (await import('#main/lib/app-connectors/start.ts')).startAccountConnectors(),
  },
  {
    name: 'browserRelay',
    phase: 'core',
    after: ['mcp'],
    start: async () =>
      (await import('#main/lib/app-connectors/browser-relay/start.ts')).startBrowserRelay(),
  },
  {
    name: 'systemConnectors',
    phase: 'core',
    after: ['mcp'],
    start: async () =>
      (await import('#main/lib/app-connectors/system-connectors.ts')).startSystemConnectors(),
  },
  {
    name: 'mcpSignIns',
    phase: 'core',
    after: ['mcp', 'accountConnectors', 'browserRelay', 'systemConnectors'],
    start: async () => (await import('#main/lib/mcp/lifecycle/start.ts')).followSignIns(),
  },
  {
    name: 'plugins',
    phase: 'core',
    after: ['mcp'],
    start: async () => (await import('#main/lib/mcp/plugin-connectors/start.ts')).startPlugins(),
  },
  {
    name: 'securityCenter',
    phase: 'core',
    after: ['accounts'],
    start: async () => (await import('#main/lib/security/start.ts')).startSecurityCenter(),
  },
  {
    name: 'hostTools',
    phase: 'core',
    start: async () => (await import('#main/lib/host-tools/host-tools.ts')).startHostTools(),
  },
  {
    name: 'sandbox',
    phase: 'core',
    after: ['accounts'],
    start: async () => (await import('#main/lib/host-tools/sandbox/start.ts')).startSandbox(),
  },
  {
    name: 'virtualMachine',
    phase: 'core',
    after: ['mcp'],
    skipReason: () => (isMacOrWindows() ? undefined : 'Virtual machine skipped: not supported'),
    start: async () => (await import('./virtual-machine.ts')).startLinkedVirtualMachine(),
  },
  {
    name: 'enterpriseGuards',
    phase: 'core',
    start: async () =>
      (await import('#main/lib/extensions/enterprise/guards.ts')).startEnterpriseGuards(),
  },
  {
    name: 'pluginRuntime',
    phase: 'core',
    after: ['accounts'],
    start: async () =>
      (
        await import('#main/lib/extensions/plugin-runtime/active-plugin-runtime.ts')
      ).startPluginRuntime(),
  },
  {
    name: 'engines',
    phase: 'core',
    after: ['accounts'],
    start: async () => (await import('#main/lib/agent-engines/start.ts')).startEngines(),
  },
  {
    name: 'chatSessions',
    phase: 'core',
    after: ['accounts'],
    start: async () => (await import('#main/lib/chat-sessions/start.ts')).startChatSessions(),
  },
  {
    name: 'taskTools',
    phase: 'core',
    after: ['chatSessions'],
    start: async () => (await import('#main/lib/task-tools/start.ts')).startTaskTools(),
  },
  {
    name: 'agentTools',
    phase: 'core',
    after: ['taskTools'],
    start: async () => (await import('./agent-tools.ts')).startAgentTools(),
  },
  {
    name: 'memory',
    phase: 'core',
    after: ['chatSessions'],
    start: async () => (await import('./memory.ts')).startMemory(),
  },
  {
    name: 'cloudMemory',
    phase: 'core',
    after: ['accounts', 'engines', 'memory'],
    start: async () => (await import('#main/lib/memory/cloud/start.ts')).startCloudMemory(),
  },
  {
    name: 'turnAwareness',
    phase: 'core',
    after: ['memory'],
    start: async () =>
      (await import('#main/lib/chat-sessions/awareness/start.ts')).startTurnAwareness(),
  },
  {
    name: 'widgetTools',
    phase: 'core',
    after: ['agentTools'],
    start: async () => (await import('./widget-tools.ts')).initWidgetTools(),
  },
  {
    name: 'promptSuggestions',
    phase: 'core',
    after: ['chatSessions'],
    start: async () =>
      (
        await import('#main/lib/chat-sessions/prompt-suggestions/prompt-suggestions.ts')
      ).startPromptSuggestions(),
  },
  {
    name: 'incompleteChats',
    phase: 'core',
    after: ['chatSessions'],
    start: async () => (await import('#main/lib/chat-sessions/start.ts')).startChatCleanup(),
  },
  {
    name: 'accountServices',
    phase: 'core',
    after: ['accounts', 'chatSessions'],
    start: async () => (await import('./account-services.ts')).startAccountServices(),
  },
  {
    name: 'networkProbes',
    phase: 'post-window',
    start: async () => (await import('#main/lib/network/probes/start.ts')).startAutoProbes(),
  },
  {
    name: 'sleep',
    phase: 'post-window',
    start: async () => (await import('#main/lib/desktop/sleep/start.ts')).startSleepServices(),
  },
  {
    name: 'timeZone',
    phase: 'post-window',
    start: async () => (await import('#main/lib/system/time-zone.ts')).followTimeZone(),
  },
  {
    name: 'desktopPresence',
    phase: 'post-window',
    after: ['chatSessions'],
    start: async () => (await import('#main/lib/desktop-presence/start.ts')).startDesktopPresence(),
  },
  {
    name: 'dynamicTexts',
    phase: 'delayed',
    start: async () =>
      (await import('#main/lib/texts/api-error-translation.ts')).refreshApiErrorTexts(),
  },
  {
    name: 'skills',
    phase: 'post-window',
    start: async () => (await import('./skills.ts')).startSkills(),
  },
  {
    name: 'extensionMarkets',
    phase: 'post-window',
    after: ['plugins', 'skills'],
    start: async () => (await import('./extension-markets.ts')).startExtensionMarkets(),
  },
  {
    name: 'mediaGeneration',
    phase: 'post-window',
    start: async () => (await import('#main/lib/media/start.ts')).startMediaGeneration(),
  },
  {
    name: 'knowledgeBases',
    phase: 'post-window',
    after: ['chatSessions'],
    start: async () => (await import('./knowledge-bases.ts')).startLinkedKnowledgeBases(),
  },
  {
    name: 'inAppBrowser',
    phase: 'post-window',
    after: ['chatSessions'],
    start: async () => (await import('#main/lib/in-app-browser/start.ts')).startInAppBrowser(),
  },
  {
    name: 'artifactSpace',
    phase: 'post-window',
    after: ['chatSessions'],
    start: async () => (await import('#main/lib/artifact-space/start.ts')).startArtifactSpace(),
  },
  {
    name: 'cronScheduler',
    phase: 'post-window',
    after: ['chatSessions'],
    skipReason: () =>
      buildValues.isCronEnabled && IS_LOCAL_IDENTITY_CRON_ENABLED
        ? undefined
        : 'CronScheduler disabled by feature flag',
    start: async () => (await import('#main/lib/scheduled-tasks/start.ts')).startScheduledTasks(),
  },
  {
    name: 'imChannels',
    phase: 'post-window',
    after: ['chatSessions'],
    messages: {
      started: 'IM Channels started',
      failed: 'Failed to start IM Channels',
      failureLevel: 'warn',
    },
    skipReason: () =>
      IS_LOCAL_IDENTITY_IM_ENABLED ? undefined : 'IM Channels skipped: not enabled',
    start: async () => (await import('#main/lib/im-channels/start.ts')).startImChannels(),
  },
  {
    name: 'waitingInputs',
    phase: 'post-window',
    // Scheduled tasks restrict what their own turns may do.
    after: ['chatSessions', 'cronScheduler'],
    start: async () => (await import('#main/lib/chat-sessions/start.ts')).resumeWaitingInputs(),
  },
  {
    name: 'reflection',
    phase: 'post-window',
    after: ['turnAwareness'],
    messages: {
      started: 'Reflection scheduler started',
      failed: 'Reflection scheduler initialization failed',
    },
    skipReason: () =>
      IS_LOCAL_IDENTITY_MEMORY_ENABLED ? undefined : 'Reflection skipped: awareness not enabled',
    start: async () => (await import('#main/lib/memory/reflection/reflection.ts')).initReflection(),
  },
  {
    name: 'messageIndex',
    phase: 'post-window',
    start: async () =>
      (await import('#main/lib/data/messages/search-index.ts')).startMessageIndexing(),
  },
  {
    name: 'sandboxHost',
    phase: 'post-window',
    after: ['sandbox'],
    start: async () => (await import('#main/lib/host-tools/sandbox/start.ts')).prepareSandboxHost(),
  },
  {
    name: 'mcpMarketCatalog',
    phase: 'post-window',
    after: ['mcp'],
    messages: {
      started: 'MCP market catalog refresh started',
      failed: 'MCP market catalog refresh initialization failed',
      failureLevel: 'warn',
    },
    start: async () => (await import('#main/lib/mcp/markets/start.ts')).initMcpMarketCatalog(),
  },
  {
    name: 'enterpriseExtensions',
    phase: 'post-window',
    after: ['skills'],
    start: async () =>
      (await import('#main/lib/extensions/enterprise/start.ts')).startEnterpriseExtensions(),
  },
  {
    name: 'enterpriseConnectors',
    phase: 'post-window',
    after: ['mcp', 'mcpMarketCatalog', 'enterpriseExtensions'],
    start: async () =>
      (await import('#main/lib/mcp/enterprise-connectors/start.ts')).startEnterpriseConnectors(),
  },
  {
    name: 'computerUseConnector',
    phase: 'post-window',
    after: ['mcp'],
    skipReason: () =>
      isMacOrWindows() ? undefined : 'Computer Use Connector skipped: not supported',
    messages: {
      started: 'Computer Use Connector initialized',
      failed: 'Computer Use Connector initialization failed',
    },
    start: async () =>
      (await import('#main/lib/mcp/computer-use/start.ts')).initComputerUseConnector(),
  },
  {
    name: 'hostRuntimes',
    phase: 'post-window',
    skipReason: () =>
      isMacOrWindows() ? undefined : 'Host runtimes skipped: not macOS or Windows',
    start: async () => {
      const { startHostRuntimes } = await import('#main/lib/host-tools/start-runtimes.ts');
      const engines = await import('#main/lib/agent-engines/environment/runtime-environment.ts');
      return startHostRuntimes(engines.buildEngineProcessEnv);
    },
  },
  {
    name: 'ohosTools',
    phase: 'post-window',
    skipReason: () => (isHarmony() ? undefined : 'Tool bridge skipped: not HarmonyOS'),
    start: async () =>
      (await import('#main/lib/host-tools/start-harmony-tools.ts')).startOhosTools(),
  },
  {
    name: 'dockIconRepair',
    phase: 'post-window',
    skipReason: () =>
      process.platform === 'darwin' ? undefined : 'Dock repair skipped: not macOS',
    start: async () =>
      (await import('#main/lib/desktop/mac-maintenance.ts')).repairDockIconCacheOnce(),
  },
  {
    name: 'settingsHeartbeat',
    phase: 'delayed',
    messages: {
      started: 'Settings heartbeat scheduled',
      failed: 'Settings heartbeat initialization failed',
      failureLevel: 'warn',
    },
    start: async () =>
      (await import('#main/lib/product/settings-heartbeat.ts')).startSettingsHeartbeat(),
  },
  {
    name: 'loginShell',
    phase: 'delayed',
    start: async () =>
      (await import('#main/lib/agent-engines/environment/login-shell.ts'))
        .getLoginShell()
        .preWarmDovriAgentSdkShellEnvironment('startup'),
  },
  {
    name: 'modelList',
    phase: 'delayed',
    after: ['engines'],
    start: async () =>
      (await import('#main/lib/agent-engines/start.ts')).refreshModelListAfterStartup(),
  },
  {
    name: 'orphanedEngines',
    phase: 'delayed',
    start: async () =>
      (
        await import('#main/lib/agent-engines/processes/engine-kernel.ts')
      ).sweepOrphanedEngineProcesses(),
  },
  {
    name: 'trayIcon',
    phase: 'idle',
    after: ['desktopPresence'],
    start: async () => (await import('#main/lib/desktop-presence/start.ts')).startTrayIcon(),
  },
  {
    name: 'diskSpace',
    phase: 'idle',
    start: async () =>
      (
        await import('#main/lib/desktop-presence/notifications/disk-space-monitor.ts')
      ).startDiskSpaceMonitor(),
  },
  {
    name: 'globalShortcuts',
    phase: 'idle',
    start: async () =>
      (await import('#main/lib/desktop-presence/shortcuts/start.ts')).startGlobalShortcuts(),
  },
  {
    name: 'harmonyDesktop',
    phase: 'post-window',
    skipReason: () => (isHarmony() ? undefined : 'HarmonyOS desktop skipped: not HarmonyOS'),
    start: async () => (await import('#main/lib/desktop/harmony/start.ts')).startHarmonyDesktop(),
  },
  {
    name: 'windowsRegistration',
    phase: 'idle',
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
    start: async () =>
      (await import('#main/lib/desktop/deep-links/start.ts')).startLinkRegistration(),
  },
  {
    name: 'desktopControl',
    phase: 'idle',
    start: async () =>
      (await import('#main/lib/app-connectors/desktop-control/start.ts')).startDesktopControl(),
  },
  {
    name: 'legacyMessages',
    phase: 'idle',
    start: async () =>
      (await import('#main/lib/data/messages/legacy-backfill.ts')).startLegacyBackfill(),
  },
  {
    name: 'unfinishedWrites',
    phase: 'idle',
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
