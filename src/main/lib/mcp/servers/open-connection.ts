import { waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import { prepareIdentityConnectorAuth } from '../connectors/connector-auth.ts';
import {
  connectExternalClient,
  type ExternalClient,
  type InstanceConnection,
} from './external-connection.ts';
import type { ServerEnvironment } from './server-connection.ts';

interface ConnectionRequest {
  scope: LocalIdentityScope;
  /** The record with the configuration to connect from. */
  record: ConnectorRecord;
  environment: ServerEnvironment;
  externalClient?: ExternalClient;
  signal: AbortSignal;
  onToolsChanged: () => void;
  onLost: (reason: Error) => void;
  log: CategoryLogger;
}

/** Connects to the in-process backend, or to the server with the user's current credentials. */
export async function openConnection(request: ConnectionRequest): Promise<InstanceConnection> {
  const { scope, record, environment, externalClient, signal } = request;
  if (externalClient) return connectExternalClient(externalClient);
  await waitForChatIdentityScope(scope, signal);
  const { authorizations } = environment;
  const { config, fetch } = authorizations
    ? await authorizations.prepare(scope, record, environment.fetch, { signal })
    : await prepareIdentityConnectorAuth(scope, record, environment.fetch, { signal });
  const { connectServer } = await import('./server-connection.ts');
  return connectServer(config, { ...request, environment: { ...environment, fetch } });
}
