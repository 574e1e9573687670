import type {
  ConnectorDetail,
  ConnectorInstallConfig,
  HubCategory,
  ServerDescription,
} from '#shared/skill-hub/connector-records.ts';
import type { CatalogConnector } from '#shared/skill-hub/static-catalog.ts';
import type { ListedConnector } from './listed-connector.ts';

/** One connector of the hub, with what its screen and its installation need. */
export interface HubConnector {
  detail: ConnectorDetail & { category: HubCategory };
  installConfig: ConnectorInstallConfig;
  /** Names the command-line tool that comes with the connector. */
  tool?: string;
}

/** Converts an entry of the data file to the hub's records. */
export function toHubConnector(listed: ListedConnector, category: HubCategory): HubConnector {
  const { key, name, nameZh, parameters, apiKey } = listed;
  const identity = { id: `connector.${key}`, server_key: key, connector_kind: 'mcp' as const };
  const keyParameter = apiKey && {
    key: apiKeyField,
    label: apiKey.label,
    label_zh: apiKey.labelZh,
    description: apiKey.help,
    description_zh: apiKey.helpZh,
    required: true,
    sensitive: true,
  };
  return {
    detail: {
      ...identity,
      display_name: name,
      display_name_cn: nameZh ?? name,
      description: listed.description,
      description_cn: listed.descriptionZh,
      category,
      auth_type: listed.auth,
      provider_name: listed.provider,
      homepage_url: listed.homepage,
      parameters: keyParameter ? [keyParameter] : (parameters ?? []),
      works_in_background:
        listed.auth === 'none' && 'url' in listed.server && listed.server.protocol === 'http',
    },
    installConfig: { ...identity, config: { servers: [toServerDescription(listed)] } },
    ...('tool' in listed.server && { tool: listed.server.tool }),
  };
}

/** Adds the archive of its command-line tool to the installation of a connector. */
export function withToolArchive(
  config: ConnectorInstallConfig,
  archive: { url: string; sha256: string },
): ConnectorInstallConfig {
  const { url: artifact, sha256: content_hash } = archive;
  return {
    ...config,
    extra: {
      cli_bundle: { command: config.server_key, artifact, content_hash },
      execution_contract: { execution_mode: 'managed_http_proxy' },
    },
  };
}

/** Converts an entry to the form of the static catalogue, or returns undefined if that has none for it. */
export function toCatalogConnector(listed: ListedConnector): CatalogConnector | undefined {
  const { key, server, auth } = listed;
  // The static catalogue can describe neither API keys nor command-line tools.
  if (listed.apiKey || 'tool' in server) return undefined;
  const config =
    'command' in server
      ? { type: 'stdio', ...server }
      : { type: server.protocol, url: server.url, authType: auth };
  return {
    id: `connector.${key}`,
    name: listed.name,
    nameZh: listed.nameZh ?? listed.name,
    description: listed.description,
    descriptionZh: listed.descriptionZh,
    fallbackIcon: 'DovriMcpLine',
    category: listed.category,
    tags: [],
    items: [
      {
        id: key,
        type: 'mcp',
        mcpConfig: {
          serverName: key,
          config,
          ...(listed.parameters && { parameters: listed.parameters }),
        },
      },
    ],
  };
}

const apiKeyField = 'api_key';

function toServerDescription({ key, server, auth, apiKey, parameters }: ListedConnector) {
  const description: Partial<ServerDescription> = {
    server_key: key,
    auth_type: auth,
    ...('tool' in server ? {} : server),
    ...(parameters && { parameters }),
  };
  if (!apiKey) return description as ServerDescription;
  const { label, help, header, prefix } = apiKey;
  return {
    ...description,
    credential_schema: [{ field_key: apiKeyField, label, required: true, help_text: help }],
    credential_mapping: [
      { header_name: header, value_template: `{${apiKeyField}}`, ...(prefix && { prefix }) },
    ],
  };
}
