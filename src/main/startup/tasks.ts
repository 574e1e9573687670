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

const skipReasonOfSchedules = (): string | undefined =>
  buildValues.isCronEnabled && IS_LOCAL_IDENTITY_CRON_ENABLED
    ? undefined
    : 'CronScheduler disabled by feature flag';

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
    name: 'connectorGateways',
    phase: 'core',
    wokenBy: 'event: a sign-in',
    after: ['accounts'],
    start: async () =>
      (await import('#main/lib/mcp/gateway-providers/start.ts')).startGatewayProviders(),
  },
  {
    name: 'connectorPrograms',
    phase: 'core',
    wokenBy: 'call: a connector that starts a program',
    after: ['accounts'],
    start: async () => (await import('./connector-programs.ts')).followUserPath(),
  },
  {
    name: 'mcp',
    phase: 'core',
    wokenBy: 'row: a connector',
    after: ['accounts', 'connectorGateways', 'connectorPrograms'],
    registers: ['mcpPool', 'mcpAdaptor'],
    start: async () => (await import('#main/lib/mcp/start.ts')).startMcp(),
  },
  {
    name: 'accountConnectors',
    phase: 'core',
    wokenBy: 'event: a sign-in',
    after: ['mcp'],
    start: async () => (await import('#main/lib/app-connectors/start.ts')).startAccountConnectors(),
  },
  {
    name: 'browserRelay',
    phase: 'core',
    wokenBy: 'event: a sign-in',
    after: ['mcp'],
    start: async () =>
      (await import('#main/lib/app-connectors/browser-relay/start.ts')).startBrowserRelay(),
  },
  {
    name: 'systemConnectors',
    phase: 'core',
    wokenBy: 'event: a sign-in',
    after: ['mcp'],
    start: async () =>
      (await import('#main/lib/app-connectors/system-connectors.ts')).startSystemConnectors(),
  },
  {
    name: 'mcpSignIns',
    phase: 'core',
    wokenBy: 'event: a sign-in',
    after: ['mcp', 'accountConnectors', 'browserRelay', 'systemConnectors'],
    start: async () => (await import('#main/lib/mcp/lifecycle/start.ts')).followSignIns(),
  },
  {
    name: 'plugins',
    phase: 'core',
    wokenBy: 'row: an installed plugin',
    after: ['mcp'],
    start: async () => (await import('#main/lib/mcp/plugin-connectors/start.ts')).startPlugins(),
  },
  {
    name: 'securityCenter',
    phase: 'core',
    wokenBy: 'event: an approval or a review',
    after: ['accounts'],
    start: async () => (await import('#main/lib/security/start.ts')).startSecurityCenter(),
  },
  {
    name: 'hostTools',
    phase: 'core',
    wokenBy: 'time: every start cleans up old output',
    start: async () => (await import('#main/lib/host-tools/host-tools.ts')).startHostTools(),
  },
  {
    name: 'sandbox',
    phase: 'core',
    wokenBy: 'call: a command of an agent',
    after: ['accounts'],
    start: async () => (await import('#main/lib/host-tools/sandbox/start.ts')).startSandbox(),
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
    name: 'enterpriseGuards',
    phase: 'core',
    wokenBy: 'call: a package that agents are offered',
    start: async () =>
      (await import('#main/lib/extensions/enterprise/guards.ts')).startEnterpriseGuards(),
  },
  {
    name: 'pluginRuntime',
    phase: 'core',
    wokenBy: 'event: a changed skill or plugin',
    after: ['accounts'],
    start: async () =>
      (
        await import('#main/lib/extensions/plugin-runtime/active-plugin-runtime.ts')
      ).startPluginRuntime(),
  },
  {
    name: 'engines',
    phase: 'core',
    wokenBy: 'event: a changed model or connector',
    after: ['accounts'],
    start: async () => (await import('#main/lib/agent-engines/start.ts')).startEngines(),
  },
  {
    name: 'chatSessions',
    phase: 'core',
    wokenBy: 'row: an unfinished answer or an unread mark',
    after: ['accounts'],
    start: async () => (await import('#main/lib/chat-sessions/start.ts')).startChatSessions(),
  },
  {
    name: 'delegationRules',
    phase: 'core',
    wokenBy: 'call: a turn that another task has started',
    after: ['chatSessions'],
    start: async () => (await import('#main/lib/task-tools/start.ts')).startDelegationRules(),
  },
  {
    name: 'taskTools',
    phase: 'turn',
    wokenBy: 'call: a turn',
    after: ['chatSessions'],
    start: async () => (await import('#main/lib/task-tools/start.ts')).startTaskTools(),
  },
  {
    name: 'skillTrash',
    phase: 'core',
    wokenBy: 'call: a skill that is deleted',
    start: async () => (await import('./agent-tools.ts')).startSkillTrash(),
  },
  {
    name: 'webSearchRules',
    phase: 'core',
    wokenBy: 'call: a turn that can search the web',
    after: ['delegationRules'],
    start: async () => (await import('./agent-tools.ts')).startWebSearchRules(),
  },
  {
    name: 'agentTools',
    phase: 'turn',
    wokenBy: 'call: a turn',
    after: ['taskTools'],
    start: async () => (await import('./agent-tools.ts')).startAgentTools(),
  },
  {
    name: 'memory',
    phase: 'core',
    wokenBy: 'event: a changed memory',
    after: ['chatSessions'],
    start: async () => (await import('./memory.ts')).startMemory(),
  },
  {
    name: 'cloudMemory',
    phase: 'core',
    wokenBy: 'event: a sign-in',
    after: ['accounts', 'engines', 'memory'],
    start: async () => (await import('#main/lib/memory/cloud/start.ts')).startCloudMemory(),
  },
  {
    name: 'turnAwareness',
    phase: 'core',
    wokenBy: 'call: a turn and its memory',
    after: ['memory'],
    start: async () =>
      (await import('#main/lib/chat-sessions/awareness/start.ts')).startTurnAwareness(),
  },
  {
    name: 'widgetTools',
    phase: 'turn',
    wokenBy: 'call: a turn',
    after: ['agentTools'],
    start: async () => (await import('./widget-tools.ts')).initWidgetTools(),
  },
  {
    name: 'promptSuggestions',
    phase: 'core',
    wokenBy: 'event: the end of a turn',
    after: ['chatSessions'],
    start: async () =>
      (
        await import('#main/lib/chat-sessions/prompt-suggestions/prompt-suggestions.ts')
      ).startPromptSuggestions(),
  },
  {
    name: 'incompleteChats',
    phase: 'core',
    wokenBy: 'row: an unfinished fork or deletion',
    after: ['chatSessions'],
    start: async () => (await import('#main/lib/chat-sessions/start.ts')).startChatCleanup(),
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
    name: 'timeZone',
    phase: 'post-window',
    wokenBy: 'event: a changed time zone',
    start: async () => (await import('#main/lib/system/time-zone.ts')).followTimeZone(),
  },
  {
    name: 'desktopPresence',
    phase: 'post-window',
    wokenBy: 'event: a task that needs the user',
    after: ['chatSessions'],
    start: async () => (await import('#main/lib/desktop-presence/start.ts')).startDesktopPresence(),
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
    name: 'extensionMarkets',
    phase: 'post-window',
    wokenBy: 'row: an unfinished installation',
    after: ['plugins', 'skills'],
    start: async () => (await import('./extension-markets.ts')).startExtensionMarkets(),
  },
  {
    name: 'mediaGeneration',
    phase: 'turn',
    wokenBy: 'call: a turn',
    start: async () => (await import('#main/lib/media/start.ts')).startMediaGeneration(),
  },
  {
    name: 'knowledgeBases',
    phase: 'post-window',
    wokenBy: 'event: a sign-in',
    after: ['chatSessions'],
    start: async () => (await import('./knowledge-bases.ts')).startLinkedKnowledgeBases(),
  },
  {
    name: 'inAppBrowser',
    phase: 'post-window',
    wokenBy: 'row: an open tab',
    after: ['chatSessions'],
    start: async () => (await import('#main/lib/in-app-browser/start.ts')).startInAppBrowser(),
  },
  {
    name: 'artifactSpace',
    phase: 'post-window',
    wokenBy: 'event: a file that a turn has made',
    after: ['chatSessions'],
    start: async () => (await import('#main/lib/artifact-space/start.ts')).startArtifactSpace(),
  },
  {
    name: 'cronScheduler',
    phase: 'post-window',
    wokenBy: 'row: a scheduled task',
    after: ['chatSessions'],
    skipReason: skipReasonOfSchedules,
    start: async () => (await import('#main/lib/scheduled-tasks/start.ts')).startScheduledTasks(),
  },
  {
    name: 'cronTool',
    phase: 'turn',
    wokenBy: 'call: a turn',
    after: ['cronScheduler'],
    skipReason: skipReasonOfSchedules,
    start: async () => (await import('#main/lib/scheduled-tasks/start.ts')).startCronTool(),
  },
  {
    name: 'imChannels',
    phase: 'post-window',
    wokenBy: 'row: an enabled channel',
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
    wokenBy: 'row: a waiting input',
    // Scheduled tasks restrict what their own turns may do.
    after: ['chatSessions', 'cronScheduler'],
    start: async () => (await import('#main/lib/chat-sessions/start.ts')).resumeWaitingInputs(),
  },
  {
    name: 'reflection',
    phase: 'post-window',
    wokenBy: 'time: the next tidying of the memory',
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
    wokenBy: 'row: a message without an index entry',
    start: async () =>
      (await import('#main/lib/data/messages/search-index.ts')).startMessageIndexing(),
  },
  {
    name: 'sandboxHost',
    phase: 'post-window',
    wokenBy: 'event: a changed gate',
    after: ['sandbox'],
    start: async () => (await import('#main/lib/host-tools/sandbox/start.ts')).prepareSandboxHost(),
  },
  {
    name: 'mcpMarketCatalog',
    phase: 'post-window',
    wokenBy: 'time: the next refresh of the catalogue',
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
    wokenBy: 'event: a sign-in to an organisation',
    after: ['skills'],
    start: async () =>
      (await import('#main/lib/extensions/enterprise/start.ts')).startEnterpriseExtensions(),
  },
  {
    name: 'enterpriseConnectors',
    phase: 'post-window',
    wokenBy: 'event: a sign-in to an organisation',
    after: ['mcp', 'mcpMarketCatalog', 'enterpriseExtensions'],
    start: async () =>
      (await import('#main/lib/mcp/enterprise-connectors/start.ts')).startEnterpriseConnectors(),
  },
  {
    name: 'computerUseConnector',
    phase: 'post-window',
    wokenBy: 'event: a sign-in',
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
    name: 'ohosTools',
    phase: 'post-window',
    wokenBy: 'call: a command of an agent',
    skipReason: () => (isHarmony() ? undefined : 'Tool bridge skipped: not HarmonyOS'),
    start: async () =>
      (await import('#main/lib/host-tools/start-harmony-tools.ts')).startOhosTools(),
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
      (await import('#main/lib/product/settings-heartbeat.ts')).startSettingsHeartbeat(),
  },
  {
    name: 'loginShell',
    phase: 'delayed',
    wokenBy: 'time: every start',
    start: async () =>
      (await import('#main/lib/agent-engines/environment/login-shell.ts'))
        .getLoginShell()
        .preWarmDovriAgentSdkShellEnvironment('startup'),
  },
  {
    name: 'modelList',
    phase: 'delayed',
    wokenBy: 'time: every start',
    after: ['engines'],
    start: async () =>
      (await import('#main/lib/agent-engines/start.ts')).refreshModelListAfterStartup(),
  },
  {
    name: 'orphanedEngines',
    phase: 'delayed',
    wokenBy: 'time: every start',
    start: async () =>
      (
        await import('#main/lib/agent-engines/processes/engine-kernel.ts')
      ).sweepOrphanedEngineProcesses(),
  },
  {
    name: 'trayIcon',
    phase: 'idle',
    wokenBy: 'event: a desktop with a tray',
    after: ['desktopPresence'],
    start: async () => (await import('#main/lib/desktop-presence/start.ts')).startTrayIcon(),
  },
  {
    name: 'diskSpace',
    phase: 'idle',
    wokenBy: 'time: the next check of the disk',
    start: async () =>
      (
        await import('#main/lib/desktop-presence/notifications/disk-space-monitor.ts')
      ).startDiskSpaceMonitor(),
  },
  {
    name: 'globalShortcuts',
    phase: 'idle',
    wokenBy: 'event: a pressed shortcut',
    start: async () =>
      (await import('#main/lib/desktop-presence/shortcuts/start.ts')).startGlobalShortcuts(),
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
    name: 'desktopControl',
    phase: 'idle',
    wokenBy: 'event: a sign-in',
    start: async () =>
      (await import('#main/lib/app-connectors/desktop-control/start.ts')).startDesktopControl(),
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
