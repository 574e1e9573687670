import { isDeepStrictEqual } from 'node:util';
import type { CategoryLogger } from '#shared/logger.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import {
  bindGatewayEnvironment,
  isGatewayOAuthUrlAllowed,
  isHostAllowed,
  isSafePublishedHttpUrl,
} from './definitions/environment-binding.ts';
import {
  type GatewayConfig,
  GatewayConfigurationError,
  type GatewayProfile,
  type OAuthEndpointBinding,
} from './definitions/gateway-config.ts';
import { resolveGatewayMcpUrl } from './definitions/gateway-urls.ts';
import { normalizeAllowedMethods } from '../markets/definitions/market-config.ts';

export interface GatewayBindingRequest {
  profileId: string;
  url: string;
  adapterHandler?: string;
  authorizationUrl?: string;
  tokenUrl?: string;
  clientId?: string;
  requireProviderToken?: boolean;
  serverName?: string;
}

type BindingFailureReason =
  | 'unknown_profile'
  | 'unsupported_adapter'
  | 'invalid_url'
  | 'oauth_endpoints_missing'
  | 'environment_mismatch';

type BindingFailure = { ok: false; reason: BindingFailureReason };

export type GatewayBinding =
  | {
      ok: true;
      profile: GatewayProfile;
      gatewayUrl: string;
      authorizationEndpoint: string;
      tokenEndpoint: string;
    }
  | BindingFailure;

type InstalledGatewayConfig =
  | { ok: true; config: GatewayConfig; profile: GatewayProfile }
  | BindingFailure;

interface ConfigOptions {
  requireProviderToken?: boolean;
  allowedMethods?: readonly string[];
  scope?: string;
}

interface Deps {
  profiles: () => readonly GatewayProfile[];
  /** Holds the base URL of relative addresses. */
  environment: () => Readonly<Record<string, string | undefined>>;
  /** Returns the configuration with which the connector is connected. */
  getRunningConfig: (serverName: string) => GatewayConfig | undefined;
  log: Pick<CategoryLogger, 'warn'>;
}

const httpCliMethods = ['initialize', 'tools/list', 'tools/call'];

/** Resolves the gateway to which an installed connector belongs, and refuses addresses outside it. */
export class GatewayBindings {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns whether this system serves the profile and the adapter that the configuration names. */
  isGatewayConfigSupported({ gatewayProfile, gatewayAdapterHandler }: StoredServerConfig): boolean {
    const profile = this.#deps.profiles().find(({ id }) => id === gatewayProfile);
    return profile !== undefined && isAdapterSupported(profile, gatewayAdapterHandler);
  }

  resolveGatewayBinding(
    request: GatewayBindingRequest,
    publishedHttpBinding?: OAuthEndpointBinding,
  ): GatewayBinding {
    const known = this.#deps.profiles().find(({ id }) => id === request.profileId);
    if (!known) return refuse('unknown_profile');
    if (!isAdapterSupported(known, request.adapterHandler)) return refuse('unsupported_adapter');
    const address = resolveGatewayMcpUrl(request.url, this.#deps.environment());
    if (!address.ok) return refuse('invalid_url');
    const { url: gatewayUrl } = address;
    const { authorizationUrl = '', tokenUrl = '', clientId = known.clientId } = request;
    const endpoints = { authorizationEndpoint: authorizationUrl, tokenEndpoint: tokenUrl };
    const profile = { ...known, clientId };

    if (publishedHttpBinding) {
      const published = {
        ...profile,
        publishedHttpBindingRequired: true,
        oauthEndpointBinding: publishedHttpBinding,
      };
      const bound =
        [gatewayUrl, authorizationUrl, tokenUrl].every(isSafePublishedHttpUrl) &&
        bindGatewayEnvironment(published, gatewayUrl, authorizationUrl, tokenUrl);
      if (!bound) return refuse('environment_mismatch');
      const allowedOAuthHostSuffixes = [authorizationUrl, tokenUrl].map((url) => new URL(url).host);
      return {
        ok: true,
        profile: { ...bound, allowedOAuthHostSuffixes },
        gatewayUrl,
        ...endpoints,
      };
    }

    if (Boolean(authorizationUrl) !== Boolean(tokenUrl)) return refuse('oauth_endpoints_missing');
    // A connector may leave its endpoints to discovery. Its environment then follows from the gateway alone.
    const { origin } = new URL(gatewayUrl);
    const oauthOrigin = known.environments.find(
      ({ mcpOrigin }) => mcpOrigin === origin,
    )?.oauthOrigin;
    const bound = bindGatewayEnvironment(
      profile,
      gatewayUrl,
      authorizationUrl || (oauthOrigin ?? ''),
      tokenUrl || (oauthOrigin ?? ''),
    );
    const isAllowed =
      bound !== undefined &&
      isHostAllowed(gatewayUrl, bound.allowedMcpHostSuffixes) &&
      (!authorizationUrl || isGatewayOAuthUrlAllowed(authorizationUrl, bound, 'authorize')) &&
      (!tokenUrl || isGatewayOAuthUrlAllowed(tokenUrl, bound, 'token'));
    if (!isAllowed) return refuse('environment_mismatch');
    return { ok: true, profile: bound, gatewayUrl, ...endpoints };
  }

  /** Resolves the gateway configuration of an installed connector. */
  resolveInstalledGatewayConfig(
    serverName: string,
    entry: StoredServerConfig,
    publishedHttpBinding?: OAuthEndpointBinding,
  ): InstalledGatewayConfig {
    const binding = this.resolveGatewayBinding(
      toBindingRequest(serverName, entry),
      publishedHttpBinding,
    );
    if (!binding.ok) return binding;
    const {
      gatewayRequireProviderToken: requireProviderToken,
      gatewayAllowedMethods,
      scope,
    } = entry;
    const allowedMethods = normalizeAllowedMethods(
      gatewayAllowedMethods,
      serverName,
      this.#deps.log,
    );
    const config = buildGatewayConfig(binding, {
      requireProviderToken,
      allowedMethods,
      scope: Array.isArray(scope) ? scope.join(' ') : scope,
    });
    return { ok: true, config, profile: binding.profile };
  }

  /** Does the same for a connector that runs as a managed HTTP command. Returns null if it has no valid gateway. */
  resolveHttpCliGatewayConfig(
    serverName: string,
    {
      config: entry,
      publishedHttpBinding,
    }: { config: StoredServerConfig; publishedHttpBinding?: OAuthEndpointBinding },
  ): GatewayConfig | null {
    const binding = this.resolveGatewayBinding(
      toBindingRequest(serverName, entry),
      publishedHttpBinding,
    );
    if (!binding.ok) return null;
    const { gatewayRequireProviderToken: requireProviderToken, gatewayAllowedMethods = [] } = entry;
    const allowedMethods = [...new Set(gatewayAllowedMethods)].filter((method) =>
      httpCliMethods.includes(method),
    );
    const scope = typeof entry.scope === 'string' ? entry.scope : undefined;
    return buildGatewayConfig(binding, { requireProviderToken, allowedMethods, scope });
  }

  /** Throws `GatewayConfigurationError` unless the connector still runs with its installed configuration. */
  requireGatewayConfig(
    serverName: string,
    entry: StoredServerConfig,
    publishedHttpBinding?: OAuthEndpointBinding,
  ): GatewayConfig {
    const running = this.#deps.getRunningConfig(serverName);
    const installed = this.resolveInstalledGatewayConfig(serverName, entry, publishedHttpBinding);
    if (running && installed.ok && isDeepStrictEqual(running, installed.config)) return running;
    const error = new GatewayConfigurationError(serverName);
    this.#deps.log.warn('Gateway connection blocked: invalid binding', {
      name: serverName,
      failureReason: error.failureReason,
      environmentId: running?.environmentId,
    });
    throw error;
  }
}

/** Builds the effective configuration from a binding. Without allowed methods, the profile's default ones apply. */
export function buildGatewayConfig(
  binding: Extract<GatewayBinding, { ok: true }>,
  { requireProviderToken = true, allowedMethods = [], scope }: ConfigOptions = {},
): GatewayConfig {
  const { profile, gatewayUrl, authorizationEndpoint, tokenEndpoint } = binding;
  const { id, adapterHandlers: _, defaultAllowedMethods, authErrorRules: __, ...rules } = profile;
  return {
    ...rules,
    credentials: rules.credentials.filter(
      ({ kind }) => requireProviderToken || kind !== 'provider-oauth',
    ),
    profileId: id,
    gatewayUrl,
    authorizationEndpoint,
    tokenEndpoint,
    requireProviderToken,
    allowedMethods: allowedMethods.length > 0 ? allowedMethods : defaultAllowedMethods,
    ...(scope !== undefined && { scope }),
  };
}

function toBindingRequest(
  serverName: string,
  {
    url = '',
    gatewayProfile = '',
    gatewayAdapterHandler,
    gatewayAuth,
    ...entry
  }: StoredServerConfig,
): GatewayBindingRequest {
  return {
    serverName,
    url,
    profileId: gatewayProfile,
    adapterHandler: gatewayAdapterHandler,
    ...gatewayAuth,
    requireProviderToken: entry.gatewayRequireProviderToken,
  };
}

function isAdapterSupported(
  { adapterHandlers }: GatewayProfile,
  handler: string | undefined,
): boolean {
  return handler === undefined || adapterHandlers.includes(handler);
}

function refuse(reason: BindingFailureReason): BindingFailure {
  return { ok: false, reason };
}
