import type {
  BrowserLoginDeployment,
  DeploymentServices,
  NonProductionEnvironment,
} from '../deployments.ts';
import { domains, featureOrigins, serviceOrigins, tambloOrigins } from '../origins.ts';
import { NONPRODUCTION_ENVIRONMENTS } from './nonproduction-environments.ts';

/** The OAuth client and paths that every deployment shares. */
export const oauthClient = {
  clientId: 'nuvikwork-desktop-app',
  scope: 'openid offline_access nuvik_work',
  growthAttributionEnabled: true,
  authorizationPath: '/oauth2/auth',
  authorizationDiscoveryPath: '/.well-known/openid-configuration',
  tokenPath: '/auth/oauth/token',
  callbackPath: '/oauth/callback',
};

const nativeLogin: Omit<BrowserLoginDeployment, 'origin'> = {
  strategy: 'native-oauth',
  ...oauthClient,
  requireConfiguredAuthorizationPath: false,
  authorizationIssuerDomains: [domains.hostingPlatform],
  authorizationStrategy: 'tamblo-loopback',
  tambloLoopback: {
    redirectUri: 'http://localhost:43821/tamblo/callback',
    authorizationUrl: `${tambloOrigins.login}/oauth2/auth`,
    frameScriptUrl: `${featureOrigins.contentNetwork}/tamblo-login/0.21.0/frame.js`,
    callbackPath: '/auth/oauth/tamblo/callback',
    continuationPath: '/oauth/signin',
  },
  accountContextPath: '/user/info',
  accountApiStrategy: 'native-user-info',
  accessStatusPath: '/biz/user/v1/access-status',
};

const directServices: DeploymentServices = {
  // Dynamic texts are published once, in production, and every deployment reads them there.
  dynamicTextBaseUrl: serviceOrigins.api,
  gatewaySdkEnvironment: 'staging',
  voiceSyncEnvironment: 'staging',
  tambloRegistrationBaseUrl: tambloOrigins.preReleaseOpenApi,
  runtimeServices: 'managed-opencode',
  legacyInferEnabled: false,
  cronAdmissionSourceStrategyId: 'native-main-service',
  imGatewaySourceStrategyId: 'explicit-only',
};

/**
 * Builds the services and the sign-in of a non-production environment. "dev" has no origin of its own, so
 * this throws unless the caller passes the one that the device is bound to.
 */
export function createNonProductionDeployment(
  environment: NonProductionEnvironment,
  origin = NONPRODUCTION_ENVIRONMENTS[environment].origin,
): { services: DeploymentServices; login: BrowserLoginDeployment } {
  if (!origin) throw new Error('Development main service origin is not configured');
  const definition = NONPRODUCTION_ENVIRONMENTS[environment];
  const { configServiceBaseUrl, imGatewayBaseUrl, gatewayDiscovery } = definition;
  return {
    services: {
      ...directServices,
      apiBaseUrl: origin,
      webBaseUrl: origin,
      configServiceBaseUrl,
      feedbackBaseUrl: definition.feedbackBaseUrl,
      ...(imGatewayBaseUrl && { imGatewayBaseUrl }),
      connectorMarketBaseUrl: definition.connectorMarketBaseUrl,
      extensionMarketBaseUrl: definition.extensionMarketBaseUrl,
      clientMarketApiSource: definition.clientMarketApiSource,
      networkProbeTargets: [
        { kind: 'core-api', url: origin },
        { kind: 'core-api', url: configServiceBaseUrl, label: 'Mirt', requireHttpSuccess: false },
      ],
      ...(gatewayDiscovery && { gatewayDiscoveryRequired: true, gatewayDiscovery }),
      modelGatewayBaseUrl: definition.modelGatewayBaseUrl ?? origin,
    },
    login: { ...nativeLogin, origin },
  };
}
