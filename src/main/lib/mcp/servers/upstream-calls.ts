import type { CallToolResult, ReadResourceResult } from '@modelcontextprotocol/client';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { hasErrorCode } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import { assertMcpExecutionRequest, type ToolExecutionScope } from './execution-scope.ts';
import type { IdentityConnectorInstances } from './identity-connector-instances.ts';
import type { McpAppReadContext, PoolClient, ToolCallOptions } from './pool-client.ts';
import { waitForReadResourceReconnectEntry } from './resource-reconnect.ts';

interface Deps {
  instances: IdentityConnectorInstances;
  get: (scope: LocalIdentityScope, name: string) => PoolClient | undefined;
  reconnectOnce: (scope: LocalIdentityScope, name: string, reason: string) => Promise<void>;
  log: CategoryLogger;
}

interface CallContext extends ToolCallOptions {
  signal: AbortSignal;
  executionScope?: ToolExecutionScope;
  /** Who makes the call: an agent (the default) or a server's view. */
  source?: 'agent' | 'mcp_app';
  /** Lets `readResource` read the view of a tool call. */
  mcpAppRead?: McpAppReadContext;
}

/** Calls the tools of the pool's servers and reads their resources. */
export class UpstreamCalls {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async callTool(
    scope: LocalIdentityScope,
    { upstreamName, originalToolName }: { upstreamName: string; originalToolName: string },
    input: Record<string, unknown>,
    { signal, executionScope, source = 'agent', ...options }: CallContext,
  ): Promise<CallToolResult> {
    const client = this.#require(scope, upstreamName);
    assertMcpExecutionRequest(client, executionScope, { toolName: originalToolName });
    this.#deps.log.debug('Calling an upstream tool', { upstreamName, originalToolName, source });
    try {
      return await client.callTool(originalToolName, input, signal, options);
    } catch (error) {
      // The agent can tell the user what to do, while an error would make it try again.
      const isSignInLost =
        client.identityBinding !== undefined &&
        hasErrorCode(error, 'IDENTITY_CONNECTOR_AUTH_REQUIRED');
      if (!isSignInLost) throw error;
      return this.handleGatewayProviderAuthLost(scope, upstreamName);
    }
  }

  async readResource(
    scope: LocalIdentityScope,
    name: string,
    uri: string,
    { signal, executionScope, mcpAppRead }: CallContext,
  ): Promise<ReadResourceResult> {
    const { get, instances, reconnectOnce, log } = this.#deps;
    const read = (from: PoolClient): Promise<ReadResourceResult> =>
      mcpAppRead && from.readMcpAppResource && uri.startsWith('ui://')
        ? from.readMcpAppResource(uri, mcpAppRead, signal)
        : from.readResource(uri, signal);
    const client = this.#require(scope, name);
    assertMcpExecutionRequest(client, executionScope, { resourceUri: uri });
    try {
      return await read(client);
    } catch (error) {
      signal.throwIfAborted();
      const retried = await waitForReadResourceReconnectEntry(client, error, {
        get: () => get(scope, name),
        whenConnected: () => instances.target(scope, name).connect(),
        reconnectOnce: (reason) => reconnectOnce(scope, name, reason),
        log,
      });
      return read(retried);
    }
  }

  /**
   * Marks a connector as awaiting a sign-in after its authorisation was lost, and returns what to tell the agent that
   * has called it.
   */
  handleGatewayProviderAuthLost(scope: LocalIdentityScope, name: string): CallToolResult {
    const instance = this.#deps.instances.snapshot(scope).find((known) => known.name === name);
    if (instance && instance.status !== 'needs-auth') instance.markNeedsAuthAfterRefreshFailure();
    const message = 'Gateway provider authorization lost, waiting for user to re-authorize';
    this.#deps.log.warn(message, { name });
    return {
      isError: true,
      content: [{ type: 'text', text: describeLostAuthorization(name) }],
    };
  }

  #require(scope: LocalIdentityScope, name: string): PoolClient {
    assertLocalIdentityScope(scope);
    const client = this.#deps.get(scope, name);
    if (!client) throw new ConnectorError('IDENTITY_CONNECTOR_INSTANCE_STALE');
    return client;
  }
}

function describeLostAuthorization(name: string): string {
  return `The "${name}" connector's authorization has expired and could not be refreshed. The user needs to re-authorize it (the connector is now marked as requiring authentication in the UI). Tell the user to re-authorize "${name}", then retry. Do NOT retry this tool call before they do.`;
}
