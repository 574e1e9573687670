import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { gatewayMethods } from '../../upstream/json-rpc-body.ts';

/** The gateway fields of a connector definition from a market. */
export interface GatewayInstanceConfig {
  gatewayType?: string;
  adapterHandler?: string;
  requireProviderToken: boolean;
  allowedMethods: string[];
  authorizationUrl?: string;
  tokenUrl?: string;
  scopes?: string;
  clientId?: string;
}

interface Definition {
  /** The connector's own gateway block. It takes precedence over the server's fields. */
  gateway: unknown;
  oauthProvider: unknown;
  server: unknown;
  connectorId: string;
}

type Log = Pick<CategoryLogger, 'warn'>;

const legalEscape = /["\\/bfnrtu]/;

/** Doubles the backslashes of invalid escapes inside JSON strings, so that the text can be parsed. */
export function sanitizeInvalidJsonEscapes(text: string): string {
  let repaired = '';
  let isInString = false;
  for (let index = 0; index < text.length; index++) {
    const character = text[index]!;
    const next = text[index + 1];
    if (character === '"') isInString = !isInString;
    if (!isInString || character !== '\\' || next === undefined) {
      repaired += character;
    } else if (legalEscape.test(next)) {
      const length = next === 'u' ? 6 : 2;
      repaired += text.slice(index, index + length);
      index += length - 1;
    } else {
      repaired += '\\\\';
    }
  }
  return repaired;
}

/** Returns null unless the definition says that the connector is reached through a gateway. */
export function parseGatewayInstanceConfig(
  { gateway, oauthProvider, server, connectorId }: Definition,
  log: Log,
): GatewayInstanceConfig | null {
  if (!isRecord(gateway) || !isGatewayMode(gateway)) return null;
  const serverFields = isRecord(server) ? server : {};
  const provider = isPublishedProvider(oauthProvider) ? oauthProvider : {};
  const gatewayType = readText(gateway.gateway_type);
  const serverLevel = readText(serverFields.gateway_type);
  if (serverLevel !== undefined && serverLevel !== gatewayType) {
    log.warn('Gateway field mismatch between connector and server level', {
      connectorId,
      field: 'gateway_type',
      connectorLevel: gatewayType,
      serverLevel,
    });
  }
  const flags = [gateway.require_provider_token, serverFields.require_provider_token];
  return {
    gatewayType,
    adapterHandler: readText(gateway.adapter_handler),
    requireProviderToken: flags.find((flag) => typeof flag === 'boolean') ?? true,
    allowedMethods: normalizeAllowedMethods(gateway.allowed_methods, connectorId, log),
    authorizationUrl:
      readText(provider.authorization_url) ?? readText(serverFields.oauth_authorization_url),
    tokenUrl: readText(provider.token_url) ?? readText(serverFields.oauth_token_url),
    scopes: readText(provider.scopes) ?? readText(serverFields.oauth_scopes),
    clientId: readText(provider.client_id),
  };
}

/** Returns the known gateway methods of a list, each once. */
export function normalizeAllowedMethods(list: unknown, connectorId: string, log: Log): string[] {
  if (!Array.isArray(list)) return [];
  const names = new Set(
    list.filter((entry) => typeof entry === 'string').map((entry) => entry.trim()),
  );
  names.delete('');
  const unknown = [...names].filter((name) => !gatewayMethods.has(name));
  if (unknown.length > 0) {
    const fields = { connectorId, unknown };
    log.warn('Gateway allowed_methods contains unknown methods, ignored', fields);
  }
  return [...names].filter((name) => gatewayMethods.has(name));
}

/** Catalogues either set the mode or, in older definitions, only name the gateway's type. */
function isGatewayMode({ mode, gateway_type: type }: Record<string, unknown>): boolean {
  return mode === undefined ? readText(type) !== undefined : mode === 'gateway';
}

function isPublishedProvider(provider: unknown): provider is Record<string, unknown> {
  return isRecord(provider) && provider.enabled === true && provider.status === 'published';
}

function readText(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() ? value.trim() : undefined;
}
