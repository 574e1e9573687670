import type {
  BrowserLoginOverrides,
  GatewayDiscovery,
  NonProductionEnvironment,
  ProductEndpointField,
} from '../deployments.ts';
import { nonProductionOrigins } from '../origins.ts';
import { GATEWAY_DISCOVERY_PUBLIC_KEY } from './public-keys.ts';

export type CloudSourceName = keyof ReturnType<typeof cloudSourceKeys>;

export interface NonProductionDefinition {
  readonly strategyId: string;
  /** The environment that this one is derived from. */
  readonly template?: 'staging';
  /** The web and API origin. It is absent where the device binds it at run time. */
  readonly origin?: string;
  /** Without it, models are requested from the origin. */
  readonly modelGatewayBaseUrl?: string;
  readonly trustedDeviceRequiresPremiumSession: boolean;
  /** The field of the product endpoint record that holds the main service origin. */
  readonly endpointField: ProductEndpointField;
  readonly configServiceBaseUrl: string;
  readonly feedbackBaseUrl?: string;
  readonly imGatewayBaseUrl?: string;
  readonly connectorMarketBaseUrl?: string;
  readonly extensionMarketBaseUrl?: string;
  readonly clientMarketApiSource: string;
  /** Whether credentials and caches are stored separately for each sign-in origin. */
  readonly scopeByOrigin: boolean;
  /** Whether only the bound origin counts, with no override and no fallback. */
  readonly requireBoundOrigin: boolean;
  /** Whether the environment needs its own cloud task sources. */
  readonly cloudSourcesRequired: boolean;
  readonly fallbackSdkEnvironment: 'staging' | 'prod';
  /** The keys under which the cloud task sources hold this environment's values. */
  readonly cloudSourceKeys: Readonly<Record<CloudSourceName, string>>;
  readonly cloudAdmissionKey: string;
  readonly cloudInitializationKey: string;
  readonly gatewayDiscovery?: GatewayDiscovery;
  readonly loginOverrides?: BrowserLoginOverrides;
}

const { test, staging } = nonProductionOrigins;

export const NUVIKWORK_CN_DIRECT_ORIGINS = { test: test.web, staging: staging.web } as const;

const dailyConfigServiceBaseUrl = test.gateway;

export const NONPRODUCTION_ENVIRONMENTS: Readonly<
  Record<NonProductionEnvironment, NonProductionDefinition>
> = {
  test: {
    strategyId: 'daily-direct',
    origin: NUVIKWORK_CN_DIRECT_ORIGINS.test,
    modelGatewayBaseUrl: test.models,
    trustedDeviceRequiresPremiumSession: true,
    endpointField: 'testBaseUrl',
    configServiceBaseUrl: dailyConfigServiceBaseUrl,
    feedbackBaseUrl: test.gateway,
    connectorMarketBaseUrl: test.gateway,
    extensionMarketBaseUrl: test.gateway,
    clientMarketApiSource: 'gateway-with-dev-fallback',
    scopeByOrigin: false,
    requireBoundOrigin: false,
    cloudSourcesRequired: false,
    fallbackSdkEnvironment: 'staging',
    cloudSourceKeys: cloudSourceKeys('test'),
    cloudAdmissionKey: 'testAdmissionCheckUrl',
    // Customer contracts name this field, so the test environment shares it with production.
    cloudInitializationKey: 'initializationUrl',
  },
  staging: {
    strategyId: 'staging-direct',
    origin: NUVIKWORK_CN_DIRECT_ORIGINS.staging,
    modelGatewayBaseUrl: staging.models,
    trustedDeviceRequiresPremiumSession: true,
    endpointField: 'stagingBaseUrl',
    configServiceBaseUrl: staging.gateway,
    feedbackBaseUrl: staging.gateway,
    imGatewayBaseUrl: staging.gateway,
    connectorMarketBaseUrl: staging.gateway,
    extensionMarketBaseUrl: staging.gateway,
    clientMarketApiSource: 'gateway-with-dev-fallback',
    scopeByOrigin: false,
    requireBoundOrigin: false,
    cloudSourcesRequired: true,
    fallbackSdkEnvironment: 'prod',
    cloudSourceKeys: cloudSourceKeys('staging'),
    cloudAdmissionKey: 'stagingAdmissionCheckUrl',
    cloudInitializationKey: 'stagingInitializationUrl',
    gatewayDiscovery: gatewayDiscoveryAt(staging.web),
  },
  dev: {
    strategyId: 'development-direct',
    template: 'staging',
    trustedDeviceRequiresPremiumSession: true,
    endpointField: 'devBaseUrl',
    configServiceBaseUrl: dailyConfigServiceBaseUrl,
    clientMarketApiSource: 'native-skill-hub',
    scopeByOrigin: true,
    requireBoundOrigin: true,
    cloudSourcesRequired: true,
    fallbackSdkEnvironment: 'prod',
    cloudSourceKeys: cloudSourceKeys('dev'),
    cloudAdmissionKey: 'devAdmissionCheckUrl',
    cloudInitializationKey: 'devInitializationUrl',
    loginOverrides: { authorizationPath: '/oauth2/auth', callbackPath: '/oauth/callback' },
  },
};

export function gatewayDiscoveryAt(origin: string): GatewayDiscovery {
  return {
    url: `${origin}/discovery/v1/lookup`,
    publicKeyB64: GATEWAY_DISCOVERY_PUBLIC_KEY,
    keyId: 1,
  };
}

function cloudSourceKeys(prefix: NonProductionEnvironment) {
  return {
    apiBaseUrl: `${prefix}ApiBaseUrl`,
    resourceApiBaseUrl: `${prefix}ResourceApiBaseUrl`,
    builtinConnectorApiBaseUrl: `${prefix}BuiltinConnectorApiBaseUrl`,
    connectorMarketUrl: `${prefix}ConnectorMarketUrl`,
    wsUrl: `${prefix}WsUrl`,
    notifyWsUrl: `${prefix}NotifyWsUrl`,
  };
}
