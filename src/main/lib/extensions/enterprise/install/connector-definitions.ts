import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { readText, withoutEmpty } from '../market/records.ts';

interface ItemNames {
  id?: string;
  name?: string;
}

const copiedFields = [
  'connector_name_cn',
  'connector_kind',
  'extra',
  'description',
  'description_cn',
  'category',
  'tags',
  'icon_url',
  'install_count',
  'provider_name',
] as const;

/**
 * Gives a connector of the premium edition the shape of the organisation's service. Returns null for one without an id
 * and a name.
 */
export function bizClientConnectorToApiConnectorResponse(
  detail: Readonly<Record<string, unknown>>,
  item: ItemNames,
): Record<string, unknown> | null {
  const connector_id = readText(detail.connector_id) ?? item.id ?? '';
  const connector_name = readText(detail.connector_name) ?? item.name ?? '';
  if (!connector_id && !connector_name) return null;
  const servers = isRecord(detail.config) ? detail.config.servers : undefined;
  return {
    ...Object.fromEntries(copiedFields.map((field) => [field, detail[field]])),
    connector_id,
    connector_name,
    config: Array.isArray(servers) ? { servers } : {},
  };
}

/**
 * Returns the server entries of a connector by name. Throws `ENTERPRISE_MARKET_CONNECTOR_CONFIG_MISSING` if a list of
 * servers holds none that can be installed.
 */
export function resolveConnectorInstallServers(
  item: { name: string },
  config: Readonly<Record<string, unknown>>,
): Record<string, Record<string, unknown>> {
  const servers = config.servers ?? config.mcpServers;
  if (Array.isArray(servers)) {
    const entries = servers.filter(isRecord).flatMap((server) => {
      const entry = mapBizConnectorServerEntry(server, item);
      return entry ? [entry] : [];
    });
    if (entries.length > 0) return Object.fromEntries(entries);
    throw new CodedError('ENTERPRISE_MARKET_CONNECTOR_CONFIG_MISSING');
  }
  const named = Object.entries(isRecord(servers) ? servers : {}).filter(
    (entry): entry is [string, Record<string, unknown>] => isRecord(entry[1]),
  );
  return named.length > 0 ? Object.fromEntries(named) : { [item.name]: { ...config } };
}

/** Returns the name and the configuration of a server in a list, or undefined for one that cannot be reached. */
export function mapBizConnectorServerEntry(
  server: Record<string, unknown>,
  item: { name: string },
): [name: string, entry: Record<string, unknown>] | undefined {
  const url = readText(server.url);
  const command = readText(server.command);
  if (!url && !command) return undefined;
  const name = readText(server.server_key) ?? readText(server.name) ?? item.name;
  const { headers, args, env, protocol } = server;
  const remote = { url, type: protocol === 'sse' ? 'sse' : 'http', headers };
  return [name, withoutEmpty(url ? remote : { command, args, env })];
}
