import type { ReadResourceResult, Resource } from '@modelcontextprotocol/server';
import { ConnectorError } from '../connectors/connector-error.ts';
import { assertMcpExecutionRequest, readResourceUri } from '../servers/execution-scope.ts';
import type { IdentityConnectorInstances } from '../servers/identity-connector-instances.ts';
import type { CapabilityContext } from './runtime-capabilities.ts';
import { type CatalogRequest, resolveAgentMcpToolCatalog } from './tool-catalog.ts';

type Instances = Pick<IdentityConnectorInstances, 'snapshot' | 'target'>;

/** Lists the resources of all connected servers and records them as the only ones that the session may read. */
export async function listSessionResources(
  { scope, resources, agent }: CapabilityContext,
  instances: Instances,
  signal: AbortSignal,
): Promise<Resource[]> {
  const { requester } = agent.policy;
  const connected = instances
    .snapshot(scope)
    .filter(
      ({ status, audience }) => status === 'connected' && (audience?.includes(requester) ?? true),
    );
  const lists = await Promise.all(connected.map((instance) => instance.listResources(signal)));
  resources.clear();
  return lists.flatMap((listed, index) =>
    listed.filter(({ uri }) => {
      if (/^ui:/i.test(uri) || resources.has(uri)) return false;
      resources.set(uri, connected[index]!.record);
      return true;
    }),
  );
}

export async function readSessionResource(
  { scope, resources }: CapabilityContext,
  instances: Instances,
  uri: string,
  signal: AbortSignal,
): Promise<ReadResourceResult> {
  const owner = resources.get(uri);
  if (!owner) throw new ConnectorError('IDENTITY_CONNECTOR_RESOURCE_NOT_OWNED');
  const instance = instances.target(scope, owner.name);
  const { connectorId, configRevision } = instance.record;
  if (connectorId !== owner.connectorId || configRevision !== owner.configRevision) {
    throw new ConnectorError('IDENTITY_CONNECTOR_REVISION_STALE');
  }
  return instance.readResource(uri, signal);
}

/** Reads a resource from the upstream whose tool declares it, or else from the first general upstream that has it. */
export async function handleResourcesRead(
  uri: string,
  request: CatalogRequest,
  signal: AbortSignal,
): Promise<ReadResourceResult> {
  const upstreams = request.upstreams.filter(({ status }) => status === 'connected');
  const { entries } = await resolveAgentMcpToolCatalog({ ...request, upstreams });
  const declaring = entries.find(({ tool: { _meta: meta } }) => readResourceUri(meta) === uri);
  const owner = upstreams.find(({ name }) => name === declaring?.upstreamName);
  if (owner) {
    assertMcpExecutionRequest(owner, request.context?.executionScope, { resourceUri: uri });
    return owner.readResource(uri, signal);
  }
  for (const upstream of upstreams) {
    if (upstream.runtimeOwner || upstream.runtimePolicy?.toolExposure === 'scoped') continue;
    try {
      return await upstream.readResource(uri, signal);
    } catch {
      // The next upstream may have it.
      signal.throwIfAborted();
    }
  }
  throw new Error(`Resource not found: ${uri}`);
}
