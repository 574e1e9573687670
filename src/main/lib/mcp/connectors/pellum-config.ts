import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import type { RemoteServerConfig, StoredServerConfig } from '#shared/mcp/server-config.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { ConnectorError } from './connector-error.ts';

/** A connector in the messaging product's AI hub. */
interface PellumItem {
  mcpId: string;
  sourceOrgId: string;
  source: string;
  displayName: string;
  description?: string;
  iconUrl?: string;
  config: RemoteServerConfig;
}

const managedPath = /^\/oauth(\/server\/[\w-]+)$/;

function listAllowedOrigins(): readonly string[] {
  const isTest = getServiceEndpoints().getDeploymentEnvironment() === 'test';
  return AppProfile.connectors.tambloMcpAllowedOrigins(isTest ? 'test' : 'prod');
}

/** Returns the URL that takes the user's single sign-on ticket. Throws for any URL that must not receive it. */
export function managedMcpUrl(address: string, allowedOrigins = listAllowedOrigins()): string {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  const serverPath = url && managedPath.exec(url.pathname)?.[1];
  const isAllowed =
    url?.protocol === 'https:' &&
    allowedOrigins.includes(url.origin) &&
    // This rules out credentials, a query and a fragment.
    url.href === url.origin + url.pathname;
  if (!isAllowed || !serverPath) throw new ConnectorError('PELLUM_INVALID_MCP_URL');
  return url.origin + serverPath;
}

/** Returns the configuration under which a hub connector is stored for the importing identity. */
export function pellumInstallConfig(
  item: PellumItem,
  importer: { importIdentityKey: string; importCorpId: string },
  allowedOrigins?: readonly string[],
): StoredServerConfig {
  const { mcpId, sourceOrgId, source, displayName, description = '', iconUrl, config } = item;
  managedMcpUrl(config.url, allowedOrigins);
  return {
    ...config,
    authType: 'oauth',
    enabled: true,
    _displayName: displayName,
    _displayDescription: description,
    ...(iconUrl && { _iconUrl: iconUrl }),
    _installSource: 'tamblo-pellum',
    _tambloPellum: { version: 1, mcpId, sourceOrgId, source, authMode: 'managed-sso', ...importer },
  };
}
