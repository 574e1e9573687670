import type { ConnectorRecord, RemovalPath } from '#shared/mcp/connector.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';

/** Says who manages a connector. */
export interface ServerProvenance {
  /** True for a connector that is switched on and off as one of the user's own. */
  inConfigGroup: boolean;
  configurable: boolean;
  removalPath: RemovalPath;
}

const managed: ServerProvenance = { inConfigGroup: false, configurable: false, removalPath: null };

/** Returns whether the connector was installed from the organisation's market. */
export function isEnterpriseMarketEntry({
  _source,
  _enterpriseSource,
}: StoredServerConfig): boolean {
  return _source === 'enterprise' && _enterpriseSource === 'market';
}

/** `isKnownServer` tells whether a market offers the name or a built-in connector has it. */
export function resolveServerProvenance(
  name: string,
  entry: StoredServerConfig | undefined,
  isKnownServer: (name: string) => boolean,
): ServerProvenance {
  if (!entry) return managed;
  const isFromOrganizationMarket = isEnterpriseMarketEntry(entry);
  const isFromOrganization = entry._source === 'enterprise' && !isFromOrganizationMarket;
  const isFromMarket = entry._source === 'market';
  const hasBuiltinId = entry._builtinId !== undefined;
  const inConfigGroup =
    isFromOrganization ||
    (!isFromMarket && !hasBuiltinId && (isFromOrganizationMarket || !isKnownServer(name)));
  const configurable = inConfigGroup && !isFromOrganization;
  const isCustom = configurable && !isFromOrganizationMarket;
  return {
    inConfigGroup,
    configurable,
    removalPath: isFromMarket ? 'market' : isCustom ? 'custom' : null,
  };
}

/** Returns who manages a stored connector. Its source decides, so that a user's connector may have any free name. */
export function getRecordProvenance({ name, source, config }: ConnectorRecord): ServerProvenance {
  const isStored = source === 'custom' || source === 'market' || source === 'enterprise';
  return isStored ? resolveServerProvenance(name, config, () => false) : managed;
}
