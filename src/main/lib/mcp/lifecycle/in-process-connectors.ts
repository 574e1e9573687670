import { assertLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** Connectors whose backends run inside the application. */
export type InProcessConnectorName =
  | 'apple-connectors'
  | 'microsoft-connector'
  | 'computer-use-connector'
  | 'google-connector'
  /** Lets agents operate the application itself. */
  | 'devizovev-connector'
  /** Lets agents use the user's browser through its extension. */
  | 'extension-relay'
  | 'wecom-mcp'
  | 'lark'
  /** Offers the workspace's command-line tool. */
  | 'workspace-cli'
  | 'browser-connector'
  /** The command-line tools that end when their identity leaves. */
  | 'command-line-tools';

export interface InProcessConnector {
  /** Starts the connector for the current user. */
  start?: () => Promise<void> | void;
  stop?: () => Promise<void> | void;
  /** Starts or stops the connector after the organisation has changed which connectors may be used. */
  reconcile?: () => Promise<void>;
  /** Forgets a sign-in that the user has begun. */
  discardAuthFlows?: () => Promise<void> | void;
}

const loginOrder: readonly InProcessConnectorName[] = [
  'apple-connectors',
  'microsoft-connector',
  'computer-use-connector',
  'google-connector',
  'devizovev-connector',
  'extension-relay',
];
const teardownOrder: readonly InProcessConnectorName[] = [
  'extension-relay',
  'devizovev-connector',
  'computer-use-connector',
  'google-connector',
  'microsoft-connector',
  'apple-connectors',
  'wecom-mcp',
];
const activationOrder: readonly InProcessConnectorName[] = [
  'devizovev-connector',
  'apple-connectors',
  'microsoft-connector',
  'computer-use-connector',
  'google-connector',
  'workspace-cli',
  'lark',
  'browser-connector',
];

/** Starts and stops the in-process connectors in a fixed order. Each feature registers its own. */
export class InProcessConnectors {
  readonly #connectors = new Map<InProcessConnectorName, InProcessConnector>();
  readonly #log: CategoryLogger;

  constructor({ log }: { log: CategoryLogger }) {
    this.#log = log;
  }

  register(name: InProcessConnectorName, connector: InProcessConnector): Dispose {
    this.#connectors.set(name, connector);
    return () => {
      if (this.#connectors.get(name) === connector) this.#connectors.delete(name);
    };
  }

  listReconciliations(): [name: string, reconcile: () => Promise<void>][] {
    return Array.from(this.#connectors).flatMap(([name, { reconcile }]) =>
      reconcile ? [[name, reconcile]] : [],
    );
  }

  async startExternalMcpClientsForLogin(): Promise<void> {
    for (const name of loginOrder) {
      await this.runMcpLifecycleStep(name, this.#connectors.get(name)?.start);
    }
  }

  async teardownExternalMcpClients(reason: string): Promise<void> {
    for (const name of teardownOrder) {
      await this.runMcpLifecycleStep(name, this.#connectors.get(name)?.stop);
    }
    this.#log.info('External MCP clients torn down', { reason });
  }

  /** Starts the connectors of an identity that has become active. Stops at once when the identity leaves. */
  async activateIdentityProviders(scope: LocalIdentityScope): Promise<void> {
    for (const name of activationOrder) {
      assertLocalIdentityScope(scope);
      try {
        await runWithChatIdentityScope(scope, async () => this.#connectors.get(name)?.start?.());
      } catch (error) {
        assertLocalIdentityScope(scope);
        const fields = { name, error: errorMessage(error) };
        this.#log.warn('Identity provider activation failed', fields);
      }
    }
    assertLocalIdentityScope(scope);
  }

  async discardIdentityProviderAuthFlows(): Promise<void> {
    const discards = Array.from(this.#connectors.values(), async (connector) =>
      connector.discardAuthFlows?.(),
    );
    const reasons = (await Promise.allSettled(discards)).flatMap((result) =>
      result.status === 'rejected' ? [result.reason as unknown] : [],
    );
    if (reasons.length === 0) return;
    throw new CodedError('IDENTITY_PROVIDER_CLOSE_FAILED', { cause: new AggregateError(reasons) });
  }

  /** One connector that fails must not keep the others from starting or stopping. */
  async runMcpLifecycleStep(name: string, body?: () => Promise<void> | void): Promise<void> {
    try {
      await body?.();
    } catch (error) {
      this.#log.warn('MCP lifecycle step failed', { name, error: errorMessage(error) });
    }
  }
}
