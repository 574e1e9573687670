import type { BrowserLoginDeployment } from '#shared/profile/deployments.ts';

/** What the tokens belong to. */
export function originsOf(deployment: BrowserLoginDeployment, authOrigin: string) {
  const { strategy: protocol, clientId: oauthClientId } = deployment;
  const endpoints = { protocol, authOrigin, apiOrigin: apiOriginOf(deployment) };
  return { oauthClientId, endpoints };
}

export function apiOriginOf({ origin, businessApiOrigin }: BrowserLoginDeployment): string {
  return businessApiOrigin ?? origin;
}

/** Whether sign-ins to the deployment may lead there. */
export function isIssuerOf(deployment: BrowserLoginDeployment, address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { origin, protocol, hostname } = new URL(address);
  const { authorizationIssuerOrigins = [], authorizationIssuerDomains = [] } = deployment;
  return (
    origin === deployment.origin ||
    authorizationIssuerOrigins.includes(origin) ||
    (protocol === 'https:' &&
      authorizationIssuerDomains.some((domain) => `.${hostname}`.endsWith(`.${domain}`)))
  );
}
