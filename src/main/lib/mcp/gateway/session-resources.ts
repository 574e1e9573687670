import type { ReadResourceResult, Resource } from '@modelcontextprotocol/server';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import type { IdentityConnectorInstances } from '../servers/identity-connector-instances.ts';
import type { CapabilityContext } from './runtime-capabilities.ts';

type Instances = Pick<IdentityConnectorInstances, 'snapshot' | 'target'>;

/** The resources of all connected servers. The session may read them from now on, and no others. */
export async function listSessionResources(
  { scope, resources }: CapabilityContext,
  instances: Instances,
  signal: AbortSignal,
): Promise<Resource[]> {
  const connected = instances.snapshot(scope).filter(({ status }) => status === 'connected');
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
  { scope, resources }: { scope: LocalIdentityScope } & Pick<CapabilityContext, 'resources'>,
  instances: Instances,
  uri: string,
  signal: AbortSignal,
): Promise<ReadResourceResult> {
  const owner = resources.get(uri);
  if (!owner) throw new ConnectorError('IDENTITY_CONNECTOR_RESOURCE_NOT_OWNED');
  const instance = instances.target(scope, owner.name);
  if (instance.record.configRevision !== owner.configRevision) {
    throw new ConnectorError('IDENTITY_CONNECTOR_REVISION_STALE');
  }
  return instance.readResource(uri, signal);
}
