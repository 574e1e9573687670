import type {
  BrowserLoginDeployment,
  BrowserLoginOverrides,
  ByEnvironment,
} from '../deployments.ts';
import { serviceOrigins } from '../origins.ts';
import { CN_PRODUCT } from '../product-identity.ts';
import { createNonProductionDeployment, oauthClient } from './nonproduction-deployment.ts';
import { NONPRODUCTION_ENVIRONMENTS } from './nonproduction-environments.ts';

export const productionLogin: BrowserLoginDeployment = {
  strategy: 'native-oauth-iam-business',
  ...oauthClient,
  origin: serviceOrigins.account,
  businessApiOrigin: serviceOrigins.api,
  authorizationIssuerOrigins: [serviceOrigins.account],
};

/** Returns the sign-in of each deployment, or undefined for a product whose profile brings its own. */
export function resolveDefaultBrowserLoginDeployments(
  product: string,
): ByEnvironment<BrowserLoginDeployment> | undefined {
  const logins = defaultNonProductionLogins(product);
  return logins && { ...logins, production: productionLogin };
}

export function resolveDefaultDevelopmentBrowserLoginOverrides(
  product: string,
): BrowserLoginOverrides | undefined {
  return product === CN_PRODUCT ? NONPRODUCTION_ENVIRONMENTS.dev.loginOverrides : undefined;
}

function defaultNonProductionLogins(
  product: string,
): ByEnvironment<BrowserLoginDeployment> | undefined {
  if (product !== CN_PRODUCT) return undefined;
  return {
    test: createNonProductionDeployment('test').login,
    staging: createNonProductionDeployment('staging').login,
  };
}
