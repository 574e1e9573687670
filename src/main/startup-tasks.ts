import { setTimeout } from 'node:timers/promises';
import type { StartupTask } from './lib/system/lifecycle/startup-tasks.ts';

/**
 * The services that start beside the main window, in the order of their first steps. Each loads its code when
 * its turn comes.
 */
export const startupTasks: StartupTask[] = [
  {
    name: 'accounts',
    async start() {
      const { initAuthManager } = await import('./auth/accounts.ts');
      return initAuthManager();
    },
  },
  {
    name: 'mcpAdaptor',
    async start() {
      const { getMcpRuntime } = await import('./lib/mcp/mcp-runtime.ts');
      const { getMainSessionRuntimes } = await import('./lib/agent-engines/engines.ts');
      const runtime = getMcpRuntime();
      runtime.onToolsChanged(() => getMainSessionRuntimes().reloadMainSessionPlugins());
      return runtime.startMcpAdaptor();
    },
  },
  {
    name: 'hostTools',
    async start() {
      const { startHostTools } = await import('./lib/host-tools/host-tools.ts');
      const { getMainSessionRuntimes } = await import('./lib/agent-engines/engines.ts');
      const { confirmBulkDeletion } = await import('#main/lib/permissions/permissions.ts');
      const reloadPlugins = (): void => getMainSessionRuntimes().reloadMainSessionPlugins();
      return startHostTools({ confirmBulkDeletion, reloadPlugins });
    },
  },
  {
    name: 'models',
    async start() {
      const { getModelCatalogService } = await import('./lib/agent-engines/engines.ts');
      return getModelCatalogService().schedulePeriodicRefresh();
    },
  },
  {
    name: 'chatSessions',
    async start() {
      const { getAuthManagerV2 } = await import('./auth/accounts.ts');
      const { getChatSessions } = await import('./lib/chat-sessions/chat-sessions.ts');
      return getChatSessions().start(getAuthManagerV2());
    },
  },
  {
    name: 'incompleteChats',
    async start() {
      const { getAuthManagerV2 } = await import('./auth/accounts.ts');
      const { removeIncompleteChats } =
        await import('./lib/chat-sessions/lifecycle/chat-lifecycle.ts');
      return removeIncompleteChats(getAuthManagerV2());
    },
  },
  {
    name: 'messages',
    async start() {
      const { startMessageIndexing } = await import('./lib/data/messages/search-index.ts');
      return startMessageIndexing();
    },
  },
  {
    name: 'legacyMessages',
    async start() {
      // The window comes first.
      await setTimeout(3000, undefined, { ref: false });
      const { backfillMessagesFromSubChats } =
        await import('./lib/data/messages/legacy-messages.ts');
      await backfillMessagesFromSubChats();
    },
  },
  {
    name: 'httpdnsAccount',
    async start() {
      const { getHttpdnsAccountPolicyKeeper } =
        await import('./lib/network/httpdns/account-policy.ts');
      const { getNetworkRuntime } = await import('./lib/network/network-runtime.ts');
      return getHttpdnsAccountPolicyKeeper().applyHTTPDNSAccountPolicy(getNetworkRuntime());
    },
  },
  {
    name: 'tracking',
    async start() {
      const { startTracking } = await import('./lib/observability/tracking-service.ts');
      return startTracking();
    },
  },
];
