import type { BrowserLoginDeployment } from '#shared/profile/deployments.ts';
import type { AuthData } from './credential.ts';
import type { AuthEndpointContext } from './endpoint-context.ts';

export function apiOriginOf({ origin, businessApiOrigin }: BrowserLoginDeployment): string {
  return businessApiOrigin ?? origin;
}

/** Returns whether the address belongs to an issuer that the deployment trusts. */
export function isIssuerOf(deployment: BrowserLoginDeployment, address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { origin, protocol, hostname, port } = new URL(address);
  const { authorizationIssuerOrigins = [], authorizationIssuerDomains = [] } = deployment;
  if (origin === deployment.origin || authorizationIssuerOrigins.includes(origin)) return true;
  const isInDomain = (domain: string): boolean => `.${hostname}`.endsWith(`.${domain}`);
  return protocol === 'https:' && port === '' && authorizationIssuerDomains.some(isInDomain);
}

/** Returns whether a stored credential may be used with the active deployment. */
export function canRestoreBrowserLoginContext(
  realm: AuthData['authRealm'],
  endpoints: AuthEndpointContext,
  deployment: BrowserLoginDeployment | undefined,
): boolean {
  if (realm !== 'standard') return true;
  if (!deployment) return endpoints.protocol === undefined;
  if (deployment.strategy === 'native-oauth-iam-business') {
    return endpoints.protocol === undefined || isBusinessEndpointContext(endpoints, deployment);
  }
  return endpoints.protocol === deployment.strategy && endpoints.apiOrigin === deployment.origin;
}

/** Returns whether an IAM business sign-in used the endpoints, client and callback of the deployment. */
export function isValidTelkRunBusinessContext(
  endpoints: AuthEndpointContext,
  clientId: string,
  redirectUri: string | undefined,
  deployment: BrowserLoginDeployment | undefined,
): boolean {
  if (!deployment || redirectUri === undefined || !URL.canParse(redirectUri)) return false;
  const { port, href } = new URL(redirectUri);
  return (
    port !== '' &&
    href === `http://127.0.0.1:${port}${deployment.callbackPath}` &&
    clientId === deployment.clientId &&
    isBusinessEndpointContext(endpoints, deployment)
  );
}

function isBusinessEndpointContext(
  endpoints: AuthEndpointContext,
  deployment: BrowserLoginDeployment,
): boolean {
  const { protocol, apiOrigin, authOrigin, oauthOrigin, webIdentityApiOrigin } = endpoints;
  return (
    deployment.strategy === 'native-oauth-iam-business' &&
    protocol === deployment.strategy &&
    apiOrigin === apiOriginOf(deployment) &&
    // Records of earlier releases lack these two origins.
    [oauthOrigin, webIdentityApiOrigin].every(
      (origin) => !origin || origin === deployment.origin,
    ) &&
    isIssuerOf(deployment, authOrigin) &&
    new URL(authOrigin).origin === authOrigin
  );
}
