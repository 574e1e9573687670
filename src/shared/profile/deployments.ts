import { nonProductionOrigins, serviceOrigins } from './origins.ts';
import { isHttpsOrigin } from './urls.ts';

const nonProductionEnvironments = ['test', 'staging', 'dev'] as const;

export type NonProductionEnvironment = (typeof nonProductionEnvironments)[number];
export type DeploymentEnvironment = 'production' | NonProductionEnvironment;

/** The origins of the product's own API, by deployment. */
export interface ProductEndpoint {
  baseUrl?: string;
  testBaseUrl?: string;
  stagingBaseUrl?: string;
  devBaseUrl?: string;
}

/** Where the services of one deployment are and how to talk to them. */
export type DeploymentServices = Partial<ReturnType<typeof nonProductionServices>>;

/** How people sign in to one deployment. */
export interface BrowserLoginDeployment {
  strategy: 'native-oauth' | 'native-oauth-iam-business';
  /** The identity service. */
  origin: string;
  /** Where its tokens are used, when that is another origin. */
  businessApiOrigin?: string;
  clientId: string;
  scope: string;
  growthAttributionEnabled: boolean;
  authorizationPath: string;
  authorizationDiscoveryPath: string;
  /** Who may authorise: exact origins, or every host of a domain. */
  authorizationIssuerOrigins?: readonly string[];
  authorizationIssuerDomains?: readonly string[];
  tokenPath: string;
  callbackPath: string;
  accountContextPath?: string;
  accountApiStrategy?: string;
  accessStatusPath?: string;
}

const signIn = {
  clientId: 'nuvikwork-desktop-app',
  scope: 'openid offline_access nuvik_work',
  growthAttributionEnabled: true,
  authorizationPath: '/oauth2/auth',
  authorizationDiscoveryPath: '/.well-known/openid-configuration',
  tokenPath: '/auth/oauth/token',
  callbackPath: '/oauth/callback',
};

export const productionLogin: BrowserLoginDeployment = {
  ...signIn,
  strategy: 'native-oauth-iam-business',
  origin: serviceOrigins.account,
  businessApiOrigin: serviceOrigins.api,
  authorizationIssuerOrigins: [serviceOrigins.account],
};

export function isDeploymentEnvironment(name: unknown): name is DeploymentEnvironment {
  return name === 'production' || (nonProductionEnvironments as readonly unknown[]).includes(name);
}

export function createNonProductionDeployment(
  environment: NonProductionEnvironment,
  origin: string,
): { services: DeploymentServices; login: BrowserLoginDeployment } {
  return {
    services: nonProductionServices(environment, origin),
    login: {
      ...signIn,
      strategy: 'native-oauth',
      origin,
      authorizationIssuerDomains: ['nuvikwork.test'],
      accountContextPath: '/user/info',
      accountApiStrategy: 'native-user-info',
      accessStatusPath: '/biz/user/v1/access-status',
    },
  };
}

function nonProductionServices(environment: NonProductionEnvironment, origin: string) {
  const gateway: string =
    nonProductionOrigins[environment === 'staging' ? 'staging' : 'test'].gateway;
  const isDevelopment = environment === 'dev';
  return {
    // Texts are written once, for everybody.
    dynamicTextBaseUrl: serviceOrigins.api,
    gatewaySdkEnvironment: 'staging',
    voiceSyncEnvironment: 'staging',
    runtimeServices: 'managed-opencode',
    legacyInferEnabled: false,
    cronAdmissionSourceStrategyId: 'native-main-service',
    imGatewaySourceStrategyId: 'explicit-only',
    apiBaseUrl: origin,
    webBaseUrl: origin,
    configServiceBaseUrl: gateway,
    feedbackBaseUrl: isDevelopment ? undefined : gateway,
    imGatewayBaseUrl: environment === 'staging' ? gateway : undefined,
    connectorMarketBaseUrl: isDevelopment ? undefined : gateway,
    extensionMarketBaseUrl: isDevelopment ? undefined : gateway,
    clientMarketApiSource: isDevelopment ? 'native-skill-hub' : 'gateway-with-dev-fallback',
    networkProbeTargets: [
      { kind: 'core-api', url: origin },
      { kind: 'core-api', url: gateway, label: 'Mirt', requireHttpSuccess: false },
    ],
  };
}

/** What differs when the application does not work with the production services. */
export function resolveNonProductionEnvironmentStrategy(environment: DeploymentEnvironment) {
  if (environment === 'production') return undefined;
  const scopeByOrigin = environment === 'dev';
  return {
    /** Each development origin keeps its own credentials and caches. */
    scopeByOrigin,
    trustedDeviceRequiresPremiumSession: true,
    isolation(origin: string) {
      const host = new URL(origin).host.replaceAll(':', '-');
      const scope = scopeByOrigin ? `${environment}-${host}` : environment;
      return { authScope: scope, marketScope: scope };
    },
  };
}

/**
 * Tokens go to the API of the services, so it must be the one that the sign-in is for. Answers the
 * services, or throws.
 */
export function validateDeploymentServices(
  services: DeploymentServices | undefined,
  login: BrowserLoginDeployment | undefined,
): DeploymentServices | undefined {
  if (login?.strategy === 'native-oauth-iam-business') {
    const origin = login.businessApiOrigin ?? '';
    if (!isHttpsOrigin(origin) || (services?.apiBaseUrl && services.apiBaseUrl !== origin)) {
      throw new Error('Business API origin must match the registered IAM origin');
    }
    return services;
  }
  if (!login && !services?.apiBaseUrl) return services;
  if (!services?.apiBaseUrl || services.apiBaseUrl !== login?.origin) {
    throw new Error('Direct API origin must match the active native OAuth deployment');
  }
  if (!isHttpsOrigin(services.apiBaseUrl)) {
    throw new Error('Direct API origin must be an HTTPS origin');
  }
  return services;
}
