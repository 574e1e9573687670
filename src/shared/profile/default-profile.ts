import { DEFAULT_LOCAL_IDENTITY_RELEASE_MODE } from '../identity-phase.ts';
import { resolveRuntimeModeDefaults } from './default-runtime.ts';
import {
  resolveDefaultBrowserLoginDeployments,
  resolveDefaultDevelopmentBrowserLoginOverrides,
} from './manifest/browser-login-deployments.ts';
import { resolveDefaultBrowserSessionBindings } from './manifest/browser-session-bindings.ts';
import { resolveDefaultDeploymentServices } from './manifest/deployment-services.ts';
import { resolveDefaultLocalIdentityAuthorities } from './manifest/local-identity-authorities.ts';
import { NKAPP_CN_BUNDLED_SIGNING_KEYS } from './manifest/nkapp-runtime.ts';
import {
  NONPRODUCTION_ENVIRONMENTS,
  NUVIKWORK_CN_DIRECT_ORIGINS,
} from './manifest/nonproduction-environments.ts';
import {
  featureOrigins,
  fileStoreOrigins,
  internationalOrigins,
  serviceOrigins,
} from './origins.ts';
import { BUILTIN_MIGRATION_SOURCES } from './plugin-kinds/migration-source.ts';
import { PRODUCT_DISPLAY_NAMES } from './product.ts';
import { CN_PRODUCT } from './product-identity.ts';
import { DEFAULT_PROFILE_ID } from './profile-distribution.ts';
import type { ProfileDefinition, StaticProfile } from './profile-types.ts';

const productName = 'NuvikWork';

const packaging: StaticProfile['packaging'] = {
  kpwBundledRuntime: true,
  deployment: 'saas',
  updateDecisionSourceId: 'clientupgrade',
  updateReleaseLine: 'zevudazevud-public',
  updateEndpointPolicy: 'productDefault',
  packagedUpdateOrigin: null,
  appId: 'com.torvane.nuvikwork',
  updateFeedUrl: `${featureOrigins.downloads}/dovri-work`,
  policyEndpoint: null,
  policySigningPublicKey: null,
  vabuPublicKey: null,
};

/** Builds the host's default profile for a product word. Every packaged profile starts from it. */
export function createDefaultProfile(product: string): ProfileDefinition {
  return {
    id: DEFAULT_PROFILE_ID,
    schemaVersion: 1,
    hostContractVersion: '1.0.0',
    static: {
      ...(product === CN_PRODUCT && { nkappSigningKeys: NKAPP_CN_BUNDLED_SIGNING_KEYS }),
      localIdentityRelease: DEFAULT_LOCAL_IDENTITY_RELEASE_MODE,
      identity: {
        productNameBase: productName,
        userDataDirBase: productName,
        displayNames: PRODUCT_DISPLAY_NAMES,
        // Tool descriptions carry no locale, so this name is the same in every language.
        assistantName: { default: productName, zhHans: productName, zhHant: productName },
      },
      packaging,
      theme: {
        brandBase: null,
        brandScaleOverride: null,
        allowedThemes: ['light', 'dark', 'system'],
      },
      endpoints: defaultEndpoints(product),
      compliance: {},
      auth: {
        localIdentityAuthorities: resolveDefaultLocalIdentityAuthorities(product),
        browserLoginDeployments: resolveDefaultBrowserLoginDeployments(product),
        developmentBrowserLoginOverrides: resolveDefaultDevelopmentBrowserLoginOverrides(product),
        browserSessionBindings: resolveDefaultBrowserSessionBindings(product),
        localIdentitySessionStrategies: { premiumIam: 'enterprisePremium' },
        localIdentityAuthorityStrategies: { premiumIam: 'premiumOriginV1' },
      },
    },
    runtime: resolveRuntimeModeDefaults({ id: DEFAULT_PROFILE_ID }, product),
    plugins: { 'migration-source': BUILTIN_MIGRATION_SOURCES },
  };
}

function defaultEndpoints(product: string): StaticProfile['endpoints'] {
  const isCn = product === CN_PRODUCT;
  const { test, staging } = NUVIKWORK_CN_DIRECT_ORIGINS;
  const files = fileStoreOrigins;
  return {
    deploymentServices: resolveDefaultDeploymentServices(product),
    ...(isCn && { developmentTemplate: NONPRODUCTION_ENVIRONMENTS.dev.template }),
    nuvikwork: {
      baseUrl: serviceOrigins.account,
      testBaseUrl: test,
      duxoImageDownloadOrigins: {
        [serviceOrigins.account]: [files.userContent, files.storage],
        [staging]: [files.stagingUserContent],
        [test]: [files.developmentUserContent, files.preReleaseStorage, files.testBucket],
        [internationalOrigins.web]: [internationalOrigins.userContent],
      },
      ...(isCn && { stagingBaseUrl: staging }),
    },
  };
}
