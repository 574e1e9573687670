import type { Dispose } from '#shared/async/disposable.ts';
import type {
  ConnectorLifecycle,
  ConnectorLifecycleRecord,
} from '../../lifecycle/connector-lifecycle.ts';
import type { AppleConnectors, Microsoft365Connector } from './native-connectors.ts';
import type { PlatformPermissionCheck } from './permission-checks.ts';

/** The browser connector in either of its forms. */
export interface BrowserConnector {
  /** The agent's own browser replaces the extension in the user's browser. */
  isAgentMode(): boolean;
  agentLifecycleId: string;
  uninstallAgent(): Promise<void>;
  uninstallExtensionRelay(): Promise<void>;
}

/** The connectors that the application brings itself. Their areas register them. */
export interface NativeConnectors {
  browser: BrowserConnector;
  computerUse: { uninstallComputerUseConnector(): Promise<void> };
  apple: AppleConnectors;
  ms365: Microsoft365Connector;
  checkPermission: PlatformPermissionCheck;
}

/** Holds the connectors that are registered, and uninstalls them. */
export class RecommendedConnectors {
  readonly #lifecycle: Pick<ConnectorLifecycle, 'getConnectorLifecycleRecord'>;
  #registered: Partial<NativeConnectors> = {};

  constructor(lifecycle: Pick<ConnectorLifecycle, 'getConnectorLifecycleRecord'>) {
    this.#lifecycle = lifecycle;
  }

  get current(): Readonly<Partial<NativeConnectors>> {
    return this.#registered;
  }

  register<Kind extends keyof NativeConnectors>(
    kind: Kind,
    connector: NativeConnectors[Kind],
  ): Dispose {
    this.#registered = { ...this.#registered, [kind]: connector };
    return () => {
      if (this.#registered[kind] !== connector) return;
      const { [kind]: _removed, ...others } = this.#registered;
      this.#registered = others as Partial<NativeConnectors>;
    };
  }

  /** Returns the connector's record after the uninstall. An unknown id changes nothing. */
  async uninstallRecommendedConnector(id: string): Promise<ConnectorLifecycleRecord> {
    const { browser, computerUse, apple, ms365 } = this.#registered;
    let recordId = id;
    if (id === 'browser' && browser?.isAgentMode()) {
      recordId = browser.agentLifecycleId;
      await browser.uninstallAgent();
    } else if (id === 'browser') await browser?.uninstallExtensionRelay();
    else if (id === 'computer-use') await computerUse?.uninstallComputerUseConnector();
    else if (id === 'apple') await apple?.uninstall();
    else if (id === 'ms365') await ms365?.uninstall();
    return this.#lifecycle.getConnectorLifecycleRecord(recordId);
  }
}
