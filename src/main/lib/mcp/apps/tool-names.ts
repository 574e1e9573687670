import { isRecord } from '#shared/json.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { McpToolNames } from '../connector-service/ui-tools.ts';
import { generateAdaptorToolName } from '../gateway/tool-registry.ts';
import type { PoolClient } from '../servers/pool-client.ts';

interface NameOptions {
  /** Whether to include the names that the SDK gives to an identity's connectors. */
  identitySdkAliases?: boolean;
}

interface ToolNameForms extends McpToolNames {
  /** The names that only this tool can have, because no two servers share their own name. */
  uniqueNames: readonly string[];
  displayServerName: string;
  wrappedQualifiedName: string;
}

/** Says what the server tells about a tool that the model knows under some name. */
export interface McpToolMeta {
  _meta: Record<string, unknown> | null;
  upstreamName?: string;
  displayServerName?: string;
  toolName?: string;
  adaptorToolName?: string;
}

const toSegment = (name: string): string => name.replaceAll(/[^\w-]/g, '_');

/** Returns the names under which a tool can appear in a conversation. */
export function getMcpToolNames(
  client: Pick<PoolClient, 'name' | 'displayName' | 'runtimeOwner'>,
  toolName: string,
  { identitySdkAliases = false }: NameOptions = {},
): ToolNameForms {
  const displayServerName = client.displayName ?? client.name;
  const adaptorName = generateAdaptorToolName(client, toolName);
  const qualifiedName = `mcp__${displayServerName}__${toolName}`;
  // The gateway offers a tool under the server's own name if another server has the same display name.
  const ownName = generateAdaptorToolName({ name: client.name }, toolName);
  const uniqueNames = [ownName, builtinToolPrefix + ownName];
  // The engines see every tool as one of the gateway's.
  const aliases = [builtinToolPrefix + adaptorName, ...uniqueNames];
  if (client.runtimeOwner) aliases.push(toSegment(adaptorName));
  if (client.runtimeOwner || identitySdkAliases) {
    const segment = toSegment(qualifiedName);
    aliases.push(segment, builtinToolPrefix + segment);
  }
  return {
    displayServerName,
    adaptorName,
    qualifiedName,
    wrappedQualifiedName: builtinToolPrefix + qualifiedName,
    uniqueNames,
    aliases,
  };
}

/** Finds the tool that the model knows as `modelToolName`. An ambiguous name gives no metadata. */
export function resolveMcpToolMeta(
  modelToolName: string,
  clients: readonly PoolClient[],
  options: NameOptions = {},
): McpToolMeta {
  const isWrapped = modelToolName.startsWith(`${builtinToolPrefix}mcp__`);
  const matches: McpToolMeta[] = [];
  for (const client of clients) {
    for (const { name, _meta: meta } of client.tools) {
      const forms = getMcpToolNames(client, name, options);
      const { adaptorName, qualifiedName, wrappedQualifiedName, aliases } = forms;
      const isExact = [adaptorName, qualifiedName, wrappedQualifiedName].includes(modelToolName);
      if (!isExact && !aliases.includes(modelToolName)) continue;
      const match: McpToolMeta = {
        _meta: isRecord(meta) ? meta : null,
        upstreamName: client.name,
        displayServerName: forms.displayServerName,
        toolName: name,
        adaptorToolName: adaptorName,
      };
      if (forms.uniqueNames.includes(modelToolName)) return match;
      if (isExact && !isWrapped) return match;
      matches.push(match);
    }
  }
  return matches.length === 1 ? matches[0]! : { _meta: null };
}

/** Returns the clients whose tools may show views to the identity. */
export function selectMcpUiClients(
  clients: readonly PoolClient[],
  scope: LocalIdentityScope | undefined,
  records: readonly ConnectorRecord[],
): PoolClient[] {
  if (!scope) return clients.filter((client) => client.runtimePolicy?.toolExposure !== 'scoped');
  return clients.filter((client) => {
    const { runtimeOwner, appRuntimeIdentity, appRuntimeIdentityScope, identityBinding } = client;
    if (runtimeOwner) {
      return (
        appRuntimeIdentity !== undefined &&
        appRuntimeIdentityScope !== undefined &&
        isSameIdentityScope(appRuntimeIdentityScope, scope)
      );
    }
    return records.some(
      ({ connectorId, configRevision, name, enabled }) =>
        enabled &&
        name === client.name &&
        connectorId === identityBinding?.connectorId &&
        configRevision === identityBinding.configRevision,
    );
  });
}
