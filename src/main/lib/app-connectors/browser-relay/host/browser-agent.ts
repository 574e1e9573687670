import type { Dispose } from '#shared/async/disposable.ts';
import type { BrowserToolProvider } from '../runtime/browser-relay-runtime.ts';

/** The system's own browser agent. On HarmonyOS it can take the place of the browser extension. */
export interface BrowserAgent {
  /** Whether the agent serves the browser connector now. */
  isBrowserAgentConnectorMode(): boolean;
  getBrowserAgentConnectorState(): Promise<{ enabled: boolean; authorized: boolean }>;
  /** Returns the id of the agent's lifecycle record. */
  getBrowserAgentLifecycleId(): string;
  /** Switches the agent on. The user must have agreed to it. */
  enableBrowserAgentConnector(): Promise<void>;
  disableBrowserAgentConnector(): Promise<void>;
  uninstallBrowserAgentConnector(): Promise<void>;
  toolProvider: BrowserToolProvider;
}

/** Holds the agent, if this system has one. Its area registers it. */
export class RegisteredBrowserAgent {
  #current: BrowserAgent | undefined;

  get current(): BrowserAgent | undefined {
    return this.#current;
  }

  register(agent: BrowserAgent): Dispose {
    this.#current = agent;
    return () => {
      if (this.#current === agent) this.#current = undefined;
    };
  }
}

export const registeredBrowserAgent = new RegisteredBrowserAgent();
