import {
  type AuthorizationServerMetadata,
  checkResourceAllowed,
  discoverOAuthServerInfo,
  extractWWWAuthenticateParams,
} from '@modelcontextprotocol/client';
import { type NetworkFetch, requestUrl } from '#main/lib/network/request-options.ts';
import { followRedirects } from '#platform/system/follow-redirects.ts';
import { CodedError, errorMessage, errorName } from '#shared/errors.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { isSecureEndpoint } from './token-redirects.ts';

export interface LocalOAuthMetadata {
  authorization_endpoint: string;
  token_endpoint: string;
  registration_endpoint?: string;
  token_endpoint_auth_methods_supported?: string[];
  /** The scope that the server's 401 response names. */
  www_authenticate_scope?: string;
  resource_scopes_supported?: string[];
}

/** What a sign-in needs to know about a server and its authorisation server. */
export interface AuthorizationServer {
  /** The issuer, or the origin of a server that publishes no metadata. */
  url: string;
  /** Absent for a server that follows the first version of the protocol and has fixed endpoints. */
  metadata?: AuthorizationServerMetadata;
  /** The client id under which it knows this application already. */
  clientId?: string;
  resource?: string;
  challengeScope?: string;
  resourceScopes?: string[];
}

interface Deps {
  fetch: NetworkFetch;
  log: CategoryLogger;
}

/** Finds the authorisation server of an MCP server. Throws if it cannot be reached or must not be used. */
export async function findAuthorizationServer(
  serverUrl: string,
  wwwAuthenticate: string | undefined,
  { fetch, log }: Deps,
): Promise<AuthorizationServer> {
  const challenge = readChallenge(wwwAuthenticate, log);
  const isHere = (address: string | URL): boolean => isLoopbackHost(new URL(address).hostname);
  /**
   * A server elsewhere could otherwise have requests of its choice sent to programs on this computer. Its own names may lead
   * here as well, but no program here has a certificate for them.
   */
  const assertElsewhere = (address: string | URL): void => {
    const { origin, protocol } = new URL(address);
    if (isHere(serverUrl) || origin === new URL(serverUrl).origin) return;
    if (isHere(address)) fail(`The server names ${address} on this computer`);
    if (protocol !== 'https:') fail(`The server names ${address}, which does not use https`);
  };
  const found = await discoverOAuthServerInfo(serverUrl, {
    resourceMetadataUrl: challenge.resourceMetadataUrl,
    fetchFn: (input, init) =>
      followRedirects(requestUrl(input).href, async (address) => {
        assertElsewhere(address);
        return fetch(address, { ...init, redirect: 'manual' });
      }),
  });
  const { authorizationServerUrl: url, authorizationServerMetadata: metadata } = found;
  const { resource, scopes_supported: resourceScopes } = found.resourceMetadata ?? {};
  // A token for another server's resource must not be asked for, because this server would receive it.
  const isForeign =
    resource !== undefined &&
    !checkResourceAllowed({ requestedResource: serverUrl, configuredResource: resource });
  if (isForeign) fail(`The server names ${resource} as its protected resource`);
  const endpoints = metadata
    ? [metadata.authorization_endpoint, metadata.token_endpoint, metadata.registration_endpoint]
    : [url];
  const unsafe = endpoints.find((endpoint) => endpoint && !isSecureEndpoint(endpoint));
  if (unsafe) fail(`The authorisation server does not use https: ${unsafe}`);
  for (const endpoint of endpoints) if (endpoint) assertElsewhere(endpoint);
  return {
    url,
    metadata,
    resource,
    challengeScope: challenge.scope,
    ...(resourceScopes?.length && { resourceScopes }),
  };
}

/** Returns the OAuth metadata of a server, or null if it has none or they cannot be read. */
export async function discoverOAuthMetadata(
  serverUrl: string,
  wwwAuthenticate: string | undefined,
  deps: Deps,
): Promise<LocalOAuthMetadata | null> {
  try {
    const { metadata, challengeScope, resourceScopes } = await findAuthorizationServer(
      serverUrl,
      wwwAuthenticate,
      deps,
    );
    if (!metadata) return null;
    return {
      authorization_endpoint: metadata.authorization_endpoint,
      token_endpoint: metadata.token_endpoint,
      registration_endpoint: metadata.registration_endpoint,
      token_endpoint_auth_methods_supported: metadata.token_endpoint_auth_methods_supported,
      www_authenticate_scope: challengeScope,
      resource_scopes_supported: resourceScopes,
    };
  } catch {
    return null;
  }
}

export function tokenEndpointOf({ url, metadata }: AuthorizationServer): string {
  return metadata?.token_endpoint ?? new URL('/token', url).href;
}

function readChallenge(header: string | undefined, log: CategoryLogger) {
  if (!header) return {};
  const headers = { 'www-authenticate': header };
  const challenge = extractWWWAuthenticateParams(new Response(null, { status: 401, headers }));
  const resourceMetadataUrl = /resource_metadata="?([^",\s]+)/i.exec(header)?.[1];
  try {
    if (resourceMetadataUrl) new URL(resourceMetadataUrl);
  } catch (error) {
    log.warn('Invalid OAuth resource metadata URL', {
      resourceMetadataUrl,
      error: { name: errorName(error), message: errorMessage(error) },
    });
  }
  return challenge;
}

function fail(message: string): never {
  throw new CodedError('MCP_OAUTH_DISCOVERY_FAILED', { message });
}
