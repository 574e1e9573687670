import type { GatewayBoundary, GatewayConfig } from './gateway-config.ts';

type EndpointKind = 'authorize' | 'token';

/** The endpoints and the client that issued a stored token. */
export interface TokenOrigin {
  clientId?: string;
  authorizationEndpoint?: string;
  tokenEndpoint?: string;
}

// oxlint-disable-next-line no-control-regex
const unsafeCharacter = /[\\\s\u0000-\u001F\u007F]/;
const unsafePath = /(?:^|\/)\.{1,2}(?:\/|$)|%(?:2e|2f|5c|25|00)/i;

/** Returns whether a published address means the same to every program that reads it. */
export function isSafePublishedHttpUrl(value: unknown): boolean {
  if (typeof value !== 'string' || unsafeCharacter.test(value)) return false;
  if (!URL.canParse(value) || new URL(value).protocol !== 'https:' || value.includes('#')) {
    return false;
  }
  // The parsed path would already be normalised, so the written one is tested.
  const path = /^[^:]+:\/\/[^/?]*([^?]*)/.exec(value)?.[1];
  return path !== undefined && !unsafePath.test(path);
}

/**
 * Narrows the configuration to the environment to which all three addresses belong. Returns undefined if there is
 * none.
 */
export function bindGatewayEnvironment<Config extends GatewayBoundary>(
  config: Config,
  mcpUrl: string,
  authorizationUrl: string,
  tokenUrl: string,
): Config | undefined {
  const { publishedHttpBindingRequired, oauthEndpointBinding: binding, environments } = config;
  if (publishedHttpBindingRequired) {
    const isPublished =
      binding?.authorizationEndpoint === authorizationUrl &&
      binding.tokenEndpoint === tokenUrl &&
      binding.clientId === config.clientId;
    return isPublished ? { ...config, acgTokenEnvVar: '' } : undefined;
  }
  if (environments.length === 0) return config;
  const [mcpOrigin, ...oauthOrigins] = [mcpUrl, authorizationUrl, tokenUrl].map(httpsOrigin);
  const environment = environments.find(
    (known) =>
      known.mcpOrigin === mcpOrigin && oauthOrigins.every((origin) => origin === known.oauthOrigin),
  );
  if (!environment) return undefined;
  return {
    ...config,
    environments: [environment],
    environmentId: environment.id,
    allowedMcpHostSuffixes: [new URL(environment.mcpOrigin).host],
    allowedOAuthHostSuffixes: [new URL(environment.oauthOrigin).host],
    acgTokenEnvVar: environment.tokenOverride?.envVar ?? '',
    acgTokenOverrideIdentityEndpoint: environment.tokenOverride?.identityEndpoint ?? '',
  };
}

/** Returns whether the connector may use the address as its endpoint of that kind. */
export function isGatewayOAuthUrlAllowed(
  address: string,
  config: GatewayBoundary,
  kind: EndpointKind,
): boolean {
  const { allowedOAuthHostSuffixes, oauthEndpointBinding, oauthEndpointPathPattern } = config;
  if (!isHostAllowed(address, allowedOAuthHostSuffixes)) return false;
  if (oauthEndpointBinding) {
    const { authorizationEndpoint, tokenEndpoint } = oauthEndpointBinding;
    return address === (kind === 'authorize' ? authorizationEndpoint : tokenEndpoint);
  }
  if (!oauthEndpointPathPattern) return true;
  const { pathname } = new URL(address);
  return !/[?#]/.test(address) && oauthEndpointPathPattern.exec(pathname)?.[2] === kind;
}

/** Returns whether a stored token was issued for the environment to which the configuration is bound. */
export function isTokenBoundToGatewayEnvironment(
  { clientId, authorizationEndpoint, tokenEndpoint }: TokenOrigin,
  config: GatewayBoundary & Pick<GatewayConfig, 'authorizationEndpoint' | 'tokenEndpoint'>,
): boolean {
  if (config.environmentId === undefined) return true;
  const pattern = config.oauthEndpointPathPattern;
  if (!pattern || clientId !== config.clientId || !authorizationEndpoint || !tokenEndpoint) {
    return false;
  }
  const tokenPattern = config.storedOAuthEndpointPathPattern ?? pattern;
  const tokenRules = { ...config, oauthEndpointPathPattern: tokenPattern };
  const endpoints = [
    { kind: 'authorize', stored: authorizationEndpoint, current: config.authorizationEndpoint },
    { kind: 'token', stored: tokenEndpoint, current: config.tokenEndpoint },
  ] as const;
  const isSameEnvironment = endpoints.every(({ kind, stored, current }) => {
    if (!isGatewayOAuthUrlAllowed(stored, tokenRules, kind)) return false;
    if (!isGatewayOAuthUrlAllowed(current, config, kind)) return false;
    const [storedUrl, currentUrl] = [new URL(stored), new URL(current)];
    const part = tokenPattern.exec(storedUrl.pathname)?.[1];
    return (
      storedUrl.origin === currentUrl.origin &&
      Boolean(part) &&
      part === pattern.exec(currentUrl.pathname)?.[1]
    );
  });
  if (!isSameEnvironment) return false;
  const [authorization, token] = [new URL(authorizationEndpoint), new URL(tokenEndpoint)];
  return (
    authorization.origin === token.origin &&
    token.pathname.slice(0, -'token'.length) ===
      authorization.pathname.slice(0, -'authorize'.length)
  );
}

/** Returns whether the address is on one of the hosts or below it. */
export function isHostAllowed(address: string, suffixes: readonly string[]): boolean {
  if (!URL.canParse(address)) return false;
  const { host } = new URL(address);
  return suffixes.some((suffix) => host === suffix || host.endsWith(`.${suffix}`));
}

function httpsOrigin(address: string): string | undefined {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  return url?.protocol === 'https:' ? url.origin : undefined;
}
