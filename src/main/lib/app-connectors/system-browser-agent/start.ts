import path from 'node:path';
import { requireChatIdentityScope, requireDataOwner } from '#main/auth/identity/scope.ts';
import { getUtilityModelClient } from '#main/lib/agent-engines/engines.ts';
import { addGateFeature } from '#main/lib/config/gates/gate-registry.ts';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { connectorLifecycle } from '#main/lib/mcp/lifecycle/connector-lifecycle.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { callHarmonyBridge } from '#main/lib/system/platform/arkts-bridge.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { registeredBrowserAgent } from '../browser-relay/host/browser-agent.ts';
import { HarmonyBrowserAutomation } from './automation/browser-automation.ts';
import { HarmonyBrowserAgent } from './browser-agent.ts';
import { harmonyWebAgentGate, registerHarmonyWebAgentFeature } from './feature.ts';
import { BrowserAgentPreferences } from './preference.ts';
import { createNativeBrowserBridge } from './native-browser-bridge.ts';
import { createHarmonyBrowserToolProvider } from './tool-provider.ts';

const modelTimeoutMs = 120_000;

/** Lets the system's browser agent serve the browser connector while the service allows it. */
export function startHarmonyBrowserAgent(): Dispose {
  const log = createCategoryLogger('HarmonyWebAgent');
  const refresh = (): void => {
    import('../browser-relay/browser-relay.ts')
      .then(({ getBrowserRelayHost }) => getBrowserRelayHost().refreshBrowserConnectorTools())
      .catch((error: unknown) => log.error('Failed to refresh the browser tools', { error }));
  };
  const store = getMcpRuntime().identityConnectorConfigOwner;
  const isAgentMode = harmonyWebAgentGate.get;
  const automation = new HarmonyBrowserAutomation({
    bridge: createNativeBrowserBridge(callHarmonyBridge),
    socketPath: () => path.join(getDeviceUserDataDir(), 'browser-agent', 'callback.sock'),
    async askModel({ subChatId, turnId: billingTurnId, ...question }) {
      const { assistantText } = await getUtilityModelClient().query({
        ...question,
        purpose: 'browser-agent',
        level: 'standard',
        maxTokens: 4000,
        maxRounds: 1,
        timeoutMs: modelTimeoutMs,
        owner: { scope: requireChatIdentityScope(), sessionId: subChatId },
        subChatId,
        billingTurnId,
      });
      return assistantText;
    },
    log,
  });
  const agent = new HarmonyBrowserAgent({
    isAgentMode,
    preferences: new BrowserAgentPreferences({
      isAgentMode,
      getAccountId: () => requireChatIdentityScope().identityKey,
      requireOwner: requireDataOwner,
      read: () => store.preference(requireChatIdentityScope(), 'browserAgent'),
      write: (value) => store.setPreference(requireChatIdentityScope(), 'browserAgent', value),
    }),
    lifecycle: connectorLifecycle,
    toolProvider: createHarmonyBrowserToolProvider(automation),
    refreshBrowserConnectorTools: refresh,
  });
  const disposals = [
    addGateFeature(registerHarmonyWebAgentFeature),
    registeredBrowserAgent.register(agent),
    harmonyWebAgentGate.onChange(refresh),
  ];
  return () => disposeAll(disposals);
}
