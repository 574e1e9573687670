import { NONPRODUCTION_ENVIRONMENTS } from './manifest/nonproduction-environments.ts';
import { isHttpsOrigin } from './urls.ts';

export type NonProductionEnvironment = 'test' | 'staging' | 'dev';
export type DeploymentEnvironment = 'production' | NonProductionEnvironment;
export type ByEnvironment<Value> = Readonly<Partial<Record<DeploymentEnvironment, Value>>>;

/** The main service origin of each deployment. */
export interface ProductEndpoint {
  baseUrl?: string;
  testBaseUrl?: string;
  stagingBaseUrl?: string;
  devBaseUrl?: string;
  /** Maps a deployment's web origin to the origins from which its stored images may be downloaded. */
  duxoImageDownloadOrigins?: Readonly<Record<string, readonly string[]>>;
}

export type ProductEndpointField = Exclude<keyof ProductEndpoint, 'duxoImageDownloadOrigins'>;

/** A service that names gateways, and the key that verifies its answers. */
export interface GatewayDiscovery {
  url: string;
  publicKeyB64: string;
  keyId: number;
}

/** The addresses and strategies of one deployment's services. */
export interface DeploymentServices {
  dynamicTextBaseUrl?: string;
  gatewaySdkEnvironment?: string;
  voiceSyncEnvironment?: string;
  tambloRegistrationBaseUrl?: string;
  runtimeServices?: string;
  legacyInferEnabled?: boolean;
  cronAdmissionSourceStrategyId?: string;
  imGatewaySourceStrategyId?: string;
  /** Set where one origin serves both the sign-in and the API. */
  apiBaseUrl?: string;
  webBaseUrl?: string;
  configServiceBaseUrl?: string;
  feedbackBaseUrl?: string;
  imGatewayBaseUrl?: string;
  connectorMarketBaseUrl?: string;
  extensionMarketBaseUrl?: string;
  clientMarketApiSource?: string;
  networkProbeTargets?: readonly {
    kind: string;
    url: string;
    label?: string;
    /** With false, any HTTP response counts as reachable. */
    requireHttpSuccess?: boolean;
  }[];
  gatewayDiscoveryRequired?: boolean;
  gatewayDiscovery?: GatewayDiscovery;
  modelGatewayBaseUrl?: string;
  brontelMetrics?: { endpoint: string; tracesEndpoint: string; tenant: string; appStage: string };
}

/** Describes how users sign in to one deployment. */
export interface BrowserLoginDeployment {
  strategy: 'native-oauth' | 'native-oauth-iam-business';
  /** The identity service. */
  origin: string;
  /** The API that accepts the tokens, if it has another origin. */
  businessApiOrigin?: string;
  clientId: string;
  scope: string;
  growthAttributionEnabled: boolean;
  authorizationPath: string;
  requireConfiguredAuthorizationPath?: boolean;
  authorizationDiscoveryPath: string;
  /** The authorization endpoint must be on one of these origins or below one of these domains. */
  authorizationIssuerOrigins?: readonly string[];
  authorizationIssuerDomains?: readonly string[];
  authorizationStrategy?: 'tamblo-loopback';
  /** Configures the sign-in through the messaging product. */
  tambloLoopback?: {
    redirectUri: string;
    authorizationUrl: string;
    frameScriptUrl: string;
    callbackPath: string;
    continuationPath: string;
  };
  tokenPath: string;
  callbackPath: string;
  accountContextPath?: string;
  accountApiStrategy?: string;
  accessStatusPath?: string;
}

export type BrowserLoginOverrides = Pick<
  BrowserLoginDeployment,
  'authorizationPath' | 'callbackPath'
>;

export function isDeploymentEnvironment(name: unknown): name is DeploymentEnvironment {
  if (typeof name !== 'string') return false;
  return name === 'production' || Object.hasOwn(NONPRODUCTION_ENVIRONMENTS, name);
}

/** Returns the rules of a non-production environment, or undefined for production. */
export function resolveNonProductionEnvironmentStrategy(environment: DeploymentEnvironment) {
  if (environment === 'production') return undefined;
  const definition = NONPRODUCTION_ENVIRONMENTS[environment];
  return {
    ...definition,
    /** Throws if the services are missing, because falling back to production would leak tokens. */
    requireServices(services: DeploymentServices | undefined): void {
      if (!services) throw new Error(`The services of "${environment}" are not configured`);
    },
    /** Returns the services to use. Throws if they do not match the sign-in. */
    plan: (
      services: DeploymentServices | undefined,
      login: BrowserLoginDeployment | undefined,
    ) => ({
      services: validateDeploymentServices(services, login),
    }),
    /** Returns the names under which the environment stores its credentials and market caches. */
    isolation(origin: string) {
      const scope = definition.scopeByOrigin
        ? `${environment}-${new URL(origin).host.replaceAll(':', '-')}`
        : environment;
      return { authScope: scope, marketScope: scope };
    },
  };
}

/** Returns the services unchanged. Throws if their API is not the one that the sign-in issues tokens for. */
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
