import type { ConnectorLifecycle } from '#main/lib/mcp/lifecycle/connector-lifecycle.ts';
import type { BrowserAgent } from '../browser-relay/host/browser-agent.ts';
import type { BrowserToolProvider } from '../browser-relay/runtime/browser-relay-runtime.ts';
import type { BrowserAgentPreference, BrowserAgentPreferences } from './preference.ts';

interface Deps {
  isAgentMode: () => boolean;
  preferences: Pick<BrowserAgentPreferences, 'readPreference' | 'writePreference'>;
  lifecycle: Pick<
    ConnectorLifecycle,
    | 'initializeConnectorLifecycleRecord'
    | 'markConnectorInstalled'
    | 'markConnectorReadyIfInstalled'
    | 'markConnectorUninstalled'
  >;
  toolProvider: BrowserToolProvider;
  /** Offers or withdraws the tool after a change. */
  refreshBrowserConnectorTools: () => void;
}

const lifecycleId = 'browser-agent';

/** Lets the agent of HarmonyOS's own browser serve the browser connector. */
export class HarmonyBrowserAgent implements BrowserAgent {
  readonly toolProvider: BrowserToolProvider;
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.toolProvider = deps.toolProvider;
  }

  isBrowserAgentConnectorMode(): boolean {
    return this.#deps.isAgentMode();
  }

  async getBrowserAgentConnectorState(): Promise<BrowserAgentPreference> {
    const preference = this.#deps.preferences.readPreference();
    const { authorized } = preference;
    // The records do not survive a restart, but the user's consent does.
    if (authorized) {
      const record = { installed: true, ready: true };
      this.#deps.lifecycle.initializeConnectorLifecycleRecord(lifecycleId, record);
    }
    return preference;
  }

  getBrowserAgentLifecycleId(): string {
    return lifecycleId;
  }

  /** Call it only after the user has agreed. */
  async enableBrowserAgentConnector(): Promise<void> {
    const { preferences, lifecycle } = this.#deps;
    preferences.writePreference({ authorized: true, enabled: true });
    lifecycle.markConnectorInstalled(lifecycleId);
    lifecycle.markConnectorReadyIfInstalled(lifecycleId);
    this.#deps.refreshBrowserConnectorTools();
  }

  async disableBrowserAgentConnector(): Promise<void> {
    const { preferences, refreshBrowserConnectorTools } = this.#deps;
    preferences.writePreference({ ...preferences.readPreference(), enabled: false });
    refreshBrowserConnectorTools();
  }

  async uninstallBrowserAgentConnector(): Promise<void> {
    const { preferences, lifecycle, refreshBrowserConnectorTools } = this.#deps;
    preferences.writePreference({ authorized: false, enabled: false });
    lifecycle.markConnectorUninstalled(lifecycleId);
    refreshBrowserConnectorTools();
  }
}
