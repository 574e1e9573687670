import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { type CapabilityResult, fail, succeed } from '#main/lib/capabilities/capability.ts';
import {
  type ConnectorAccessPolicySnapshot,
  decideConnectorAccess,
  getPooledSourceAccessDescriptor,
} from '#main/lib/mcp/access/access-policy.ts';
import { isHttpCli } from '#main/lib/mcp/connector-service/connector-status.ts';
import type { McpService } from '#main/lib/mcp/connector-service/mcp-service.ts';
import type { McpAuthTokens } from '#main/lib/mcp/oauth/auth-tokens.ts';
import type { McpClientPool } from '#main/lib/mcp/servers/client-pool.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';

interface Deps {
  signIn: Pick<McpService['signIn'], 'clearAuthToken' | 'startAuth'>;
  pool: Pick<McpClientPool, 'instances' | 'onStateChange'>;
  authTokens: Pick<McpAuthTokens, 'getMcpAuthTokenSync'>;
  accessPolicy: () => ConnectorAccessPolicySnapshot;
  log: CategoryLogger;
}

const operations = 'Supported operations: auth, reset';
/** The errors of a server that does not offer a sign-in. */
const unsupportedCodes = [
  'IDENTITY_CONNECTOR_AUTH_NOT_ADAPTED',
  'MCP_OAUTH_DISCOVERY_FAILED',
] as const;

/** Signs the user in to connectors, and out of them, for an agent. */
export class ServerSignIn {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Answers as soon as the sign-in page is open. The sign-in goes on without the agent. */
  async start({ name, enabled }: ConnectorRecord): Promise<CapabilityResult> {
    if (!enabled) return fail(`Enable "${name}" before signing in.`);
    return (await this.#openSignInPage(name))
      ? succeed(
          `OAuth authentication started for "${name}". Please complete the authorization in the browser.`,
        )
      : fail(
          `Failed to start OAuth authentication for "${name}". The server may not support OAuth authentication.`,
        );
  }

  /** `kind` names the connector in messages. */
  async reset(record: ConnectorRecord, kind: string): Promise<CapabilityResult> {
    const { signIn, authTokens, accessPolicy } = this.#deps;
    const { name, source, config, enabled } = record;
    if (!authTokens.getMcpAuthTokenSync(name)?.accessToken) {
      return fail(`${kind} "${name}" does not have an OAuth token to reset.`);
    }
    await signIn.clearAuthToken(requireChatIdentityScope(), name);
    const connector = getPooledSourceAccessDescriptor(source, false, name, config);
    const isReconnected =
      enabled && !isHttpCli(config) && decideConnectorAccess(accessPolicy(), connector, 'retry');
    return succeed(
      isReconnected
        ? `OAuth token cleared and server "${name}" reconnected.`
        : `OAuth token cleared for server "${name}".`,
    );
  }

  /** Returns false if there is no page to open. */
  async #openSignInPage(name: string): Promise<boolean> {
    const { signIn, pool, log } = this.#deps;
    const scope = requireChatIdentityScope();
    let stopListening: Dispose = () => {};
    const opened = new Promise<boolean>((resolve) => {
      stopListening = pool.onStateChange(() => {
        const instances = pool.instances.snapshot(scope);
        const isWaiting = instances.some(
          (instance) => instance.name === name && instance.status === 'authenticating',
        );
        if (isWaiting) resolve(true);
      });
    });
    const finished = signIn.startAuth(scope, name, { trigger: 'agent' });
    try {
      return await Promise.race([opened, finished.then(({ success }) => success)]);
    } catch (error) {
      if (!hasErrorCode(error, ...unsupportedCodes)) throw error;
      log.info('A connector offers no sign-in', { name, error: errorMessage(error) });
      return false;
    } finally {
      stopListening();
    }
  }
}

/** Returns the refusal if the parameter is no operation. */
export function refuseOperation(operation: unknown): CapabilityResult | undefined {
  if (operation === 'auth' || operation === 'reset') return undefined;
  return fail(
    operation === undefined
      ? `Missing required param: operation. ${operations}`
      : `Unknown operation: ${JSON.stringify(operation)}. ${operations}`,
  );
}
