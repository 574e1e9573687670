import { AuthError } from '#main/auth/auth-error.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import type { BrowserLoginDeployment } from '#shared/profile/deployments.ts';
import type { GrowthSource } from '#main/lib/observability/usage/growth-source.ts';

/** The identity service and the API of the premium edition. */
export interface PremiumLoginDeployment {
  accountOrigin: string;
  apiOrigin: string;
  clientId: string;
}

/** What the sign-in flows need in order to reach the identity services. */
export interface LoginServices {
  deployment: () => BrowserLoginDeployment | undefined;
  premiumDeployment: () => PremiumLoginDeployment | undefined;
  /** Returns the installation's validated attribution, if it has one. */
  readGrowthSource?: () => GrowthSource | undefined;
  fetch: NetworkFetch;
}

export function requireNativeOAuthConfiguration(services: LoginServices): BrowserLoginDeployment {
  const deployment = services.deployment();
  if (deployment) return deployment;
  throw new AuthError('SERVER_ERROR', 'Browser login protocol is not registered');
}
