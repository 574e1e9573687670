import type { Client } from '@modelcontextprotocol/client';
import { assertLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import type { McpClientPool } from './client-pool.ts';
import type { ExternalClient } from './external-connection.ts';
import type { PoolClientStatus } from './pool-client.ts';

/** A connector that runs inside the application, such as the one for the system's calendar. */
export interface ProviderClient extends Omit<ExternalClient, 'executeTool'> {
  name: string;
  client: Pick<Client, 'callTool'> | undefined;
  status: PoolClientStatus;
  /** By default, the client calls the tool. */
  executeTool?: ExternalClient['executeTool'];
}

/** The connector record for which a provider was started. */
export interface ProviderBinding {
  scope: LocalIdentityScope;
  connectorId: string;
  configRevision: number;
}

interface Deps {
  requireScope: () => LocalIdentityScope;
  store: Pick<IdentityConnectorConfigStore, 'byName'>;
  pool: Pick<McpClientPool, 'registerIdentityExternalClient'>;
  /** Registers the client for everybody. Set only where all accounts share their connectors. */
  registerShared?: (client: ProviderClient) => Promise<void>;
}

/**
 * Makes a provider the backend of its connector. One that is not connected yet is not registered. Throws if the
 * connector is not installed, or has changed since the provider was started.
 */
export async function registerProviderClient(
  provider: ProviderClient,
  binding: ProviderBinding | undefined,
  { requireScope, store, pool, registerShared }: Deps,
): Promise<void> {
  if (registerShared) {
    await registerShared(provider);
    return;
  }
  const { name, client, status } = provider;
  const record = store.byName(requireScope(), name);
  if (record?.sourceRef !== `provider:${name}`) {
    throw new CodedError('IDENTITY_PROVIDER_NOT_INSTALLED');
  }
  if (!client || status !== 'connected') return;
  const { connectorId, configRevision } = record;
  if (binding?.connectorId !== connectorId || binding.configRevision !== configRevision) {
    throw new CodedError('IDENTITY_PROVIDER_REVISION_STALE');
  }
  assertLocalIdentityScope(binding.scope);
  const external = bindToScope(provider, client, binding.scope);
  await pool.registerIdentityExternalClient(binding.scope, connectorId, external);
}

/** Runs every operation of the provider within the identity that it was started for. */
function bindToScope(
  provider: ProviderClient,
  client: Pick<Client, 'callTool'>,
  scope: LocalIdentityScope,
): ExternalClient {
  const { tools, readResource, prepareTools, getAllowedTools, onAfterToolCall } = provider;
  const inScope =
    <Args extends unknown[], Result>(operation: (...args: Args) => Result) =>
    (...args: Args): Result =>
      runWithChatIdentityScope(scope, () => operation.apply(provider, args));
  const callClient: ExternalClient['executeTool'] = (name, input, signal) =>
    client.callTool({ name, arguments: input }, { signal });
  return {
    tools,
    hasTrustedAnnotations: provider.hasTrustedAnnotations,
    audience: provider.audience,
    lazyLoadable: provider.lazyLoadable,
    toolDescriptions: provider.toolDescriptions,
    readResource,
    prepareTools,
    executeTool: inScope(provider.executeTool ?? callClient),
    ...(getAllowedTools && { getAllowedTools: inScope(getAllowedTools) }),
    ...(onAfterToolCall && { onAfterToolCall: inScope(onAfterToolCall) }),
  };
}
