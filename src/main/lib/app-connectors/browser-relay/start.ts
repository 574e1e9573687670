import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getInProcessConnectors } from '#main/lib/mcp/lifecycle/start.ts';
import { getRecommended } from '#main/lib/mcp/markets/recommended/recommended.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { registeredBrowserAgent } from './host/browser-agent.ts';

/** The relay's modules load with the first identity that uses the connector. */
const load = async () => (await import('./browser-relay.ts')).getBrowserRelayHost();

/** Returns whether the current identity lets agents use the browser. */
export function isBrowserConnectorOn(): boolean {
  const { identityConnectorConfigOwner: store } = getMcpRuntime();
  return store.preference(requireChatIdentityScope(), 'browserRelayEnabled') === true;
}

/** Runs the browser connector of each identity that becomes active. */
export function startBrowserRelay(): Dispose {
  const getAgent = () => registeredBrowserAgent.current;
  const isAgentMode = () => getAgent()?.isBrowserAgentConnectorMode() === true;
  const disposals = [
    getInProcessConnectors().register('browser-connector', {
      async start() {
        if (!isAgentMode() && !isBrowserConnectorOn()) return;
        await (await load()).activateForIdentity();
      },
    }),
    getRecommended().connectors.register('browser', {
      isAgentMode,
      get agentLifecycleId() {
        return getAgent()?.getBrowserAgentLifecycleId() ?? 'browser-agent';
      },
      uninstallAgent: async () => getAgent()?.uninstallBrowserAgentConnector(),
      uninstallExtensionRelay: async () => (await load()).uninstallExtensionRelayConnector(),
    }),
  ];
  return () => disposeAll(disposals);
}
