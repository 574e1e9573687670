import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

/**
 * Lists the application's services, from the most basic to the most dependent; they are disposed in reverse.
 * An entry only loads and calls the start function of its area, so a skipped task costs nothing.
 */
export const startupTasks: StartupTask[] = [
  {
    name: 'tracking',
    phase: 'core',
    start: async () =>
      (await import('#main/lib/observability/tracking-service.ts')).startTracking(),
  },
  {
    name: 'postLoginHooks',
    phase: 'core',
    start: async () => (await import('#main/auth/post-login/start.ts')).startPostLoginHooks(),
  },
  {
    name: 'accounts',
    phase: 'core',
    after: ['postLoginHooks'],
    start: async () => (await import('#main/auth/accounts.ts')).initAuthManager(),
  },
  {
    name: 'httpdnsAccount',
    phase: 'core',
    start: async () => (await import('#main/lib/network/start.ts')).startHttpdnsAccountPolicy(),
  },
  {
    name: 'mcp',
    phase: 'core',
    after: ['accounts'],
    registers: ['mcpPool', 'mcpAdaptor'],
    start: async () => (await import('#main/lib/mcp/start.ts')).startMcp(),
  },
  {
    name: 'hostTools',
    phase: 'core',
    start: async () => (await import('#main/lib/host-tools/host-tools.ts')).startHostTools(),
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
    name: 'incompleteChats',
    phase: 'core',
    after: ['chatSessions'],
    start: async () => (await import('#main/lib/chat-sessions/start.ts')).startChatCleanup(),
  },
  {
    name: 'messageIndex',
    phase: 'post-window',
    start: async () =>
      (await import('#main/lib/data/messages/search-index.ts')).startMessageIndexing(),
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
    name: 'modelList',
    phase: 'delayed',
    after: ['engines'],
    start: async () =>
      (await import('#main/lib/agent-engines/start.ts')).refreshModelListAfterStartup(),
  },
  {
    name: 'legacyMessages',
    phase: 'idle',
    start: async () =>
      (await import('#main/lib/data/messages/legacy-backfill.ts')).startLegacyBackfill(),
  },
];
