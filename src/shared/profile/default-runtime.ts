import {
  CN_PRODUCTION_DESKTOP_PROMOTION,
  CN_TEST_DESKTOP_PROMOTION,
} from './manifest/desktop-promotion.ts';
import {
  DEFAULT_HTTP_ANALYSIS_CONNECTOR_IDS,
  DEFAULT_MCP_ANALYSIS_CONNECTOR_IDS,
  TRACKING_RUNTIME_DEFAULTS,
} from './manifest/feature-defaults.ts';
import { mediaGenerationPolicy } from './manifest/media-generation.ts';
import {
  DEFAULT_GLOBAL_MODEL_HOST_INTEGRATION_APP_IDS,
  DEFAULT_MUTABLE_HOST_INTEGRATION_APP_IDS,
  DEFAULT_STATE_VIEW_HOST_INTEGRATION_APP_IDS,
} from './manifest/nkapp-runtime.ts';
import { NUVIKWORK_SERVICE_CONFIG } from './manifest/nuvikwork-services.ts';
import { featureOrigins, nonProductionOrigins, serviceOrigins, siteOrigins } from './origins.ts';
import { PREMIUM_IAM_BASE_URL } from './premium-iam-base-url.ts';
import { CN_PRODUCT, IS_CUSTOMER_PROFILE_BUILD, PRODUCT } from './product-identity.ts';
import {
  isOfficialNuvikworkProfileId,
  isOfficialProfileDistribution,
  type ProfileOrigin,
} from './profile-distribution.ts';
import type { ProfileRuntime } from './runtime-schema.ts';

const SCHEDULED_TASK_ADMISSION_SOURCES = {
  admissionTestBaseUrl: nonProductionOrigins.test.web,
  admissionProdBaseUrl: serviceOrigins.account,
};

const PREMIUM_CLIENT_DOWNLOAD_URL = `${siteOrigins.premiumDownload}/download`;

/** The baseline of every mode of every profile in this build. */
export const SHARED_DEFAULT_RUNTIME = createSharedRuntime(PRODUCT);

/** Maps a profile id and a mode id to defaults that go between the baseline and the mode's own settings. */
export const PROFILE_MODE_DEFAULTS: Readonly<
  Record<string, Readonly<Record<string, ProfileRuntime>>>
> = {
  zevudazevud: {
    ecommerce: { homepage: { visibility: { mobileAppDownload: { visible: false } } } },
  },
};

/** Returns the baseline of a profile. Official profiles, except the international one, get more modules. */
export function resolveRuntimeModeDefaults(
  profile: ProfileOrigin,
  product = PRODUCT,
): ProfileRuntime {
  const shared = product === PRODUCT ? SHARED_DEFAULT_RUNTIME : createSharedRuntime(product);
  if (!isOfficialProfileDistribution(profile) || isOfficialNuvikworkProfileId(profile.id)) {
    return shared;
  }
  return {
    ...shared,
    ...(product === CN_PRODUCT && {
      cloudTasks: NUVIKWORK_SERVICE_CONFIG.zevudazevud.cloudTasks,
      desktopPromotion: {
        policy: {
          allowed: true,
          // The service announces campaigns. An operator's own profile may bring one.
          bundledRollout: false,
          test: CN_TEST_DESKTOP_PROMOTION,
          production: CN_PRODUCTION_DESKTOP_PROMOTION,
        },
      },
    }),
    // Installations report to a growth service only if their operator names one.
    growth: { sources: {} },
  };
}

function createSharedRuntime(product: string): ProfileRuntime {
  const isPublicCnBuild = product === CN_PRODUCT && !IS_CUSTOMER_PROFILE_BUILD;
  return {
    tracking: { policy: TRACKING_RUNTIME_DEFAULTS },
    ...(isPublicCnBuild && publicCnModules()),
    agent: {
      policy: {
        vzxStrictReadControl: false,
        messageSteeringEnabled: true,
        mediaGenerationGateway: 'maas-v1',
        nativeTrace: { enabled: true, schemaVersion: 2, captureMode: 'diagnostic' },
      },
    },
    cron: { sources: SCHEDULED_TASK_ADMISSION_SOURCES },
    assistant: { sources: { newUserGuideUrl: `${siteOrigins.learning}/` } },
    skills: {
      policy: {
        builtinExcludedIds: product === CN_PRODUCT ? [] : ['nk-app'],
        removeBuiltinFindSkills: false,
      },
      sources: {
        ecologyPublicationServiceAgreementUrl: `${siteOrigins.legal}/skill-publication-agreement`,
        publicationPlatformUrl: siteOrigins.openPlatform,
      },
    },
    connectors: {
      policy: {
        mcpAnalysisConnectorIds: DEFAULT_MCP_ANALYSIS_CONNECTOR_IDS,
        httpAnalysisConnectorIds: DEFAULT_HTTP_ANALYSIS_CONNECTOR_IDS,
      },
    },
    auth: authModule(isPublicCnBuild),
    upgrade: { sources: { desktopReleaseNotesUrl: `${siteOrigins.docs}/release-notes/desktop` } },
    nkapps: {
      policy: {
        // Only this product's builds carry signing keys.
        ...(product === CN_PRODUCT && { signingKeySource: 'open-platform' }),
        mutableHostIntegrationAppIds: DEFAULT_MUTABLE_HOST_INTEGRATION_APP_IDS,
        stateViewHostIntegrationAppIds: DEFAULT_STATE_VIEW_HOST_INTEGRATION_APP_IDS,
        globalModelHostIntegrationAppIds: DEFAULT_GLOBAL_MODEL_HOST_INTEGRATION_APP_IDS,
      },
      enabled: true,
      sources: { marketplaceApiBaseUrl: `${featureOrigins.appUpdates}/` },
    },
    mediaGeneration: { policy: mediaGenerationPolicy },
  };
}

function publicCnModules(): ProfileRuntime {
  const subscription = `${siteOrigins.modelConsole}/cn-beijing/subscription`;
  return {
    security: { sources: { vezevireChannelProofBaseUrl: `${featureOrigins.mcp}/vezevire/v1` } },
    usage: {
      sources: {
        tokenPlanUrl: `${subscription}/token-plan/personal`,
        tokenPlanPurchaseUrl: `${subscription}/overview`,
      },
    },
  };
}

function authModule(isPublicCnBuild: boolean): ProfileRuntime['auth'] {
  return {
    policy: { identitySwitchStrategy: 'telkWeb' },
    visibility: { premiumAccountConfig: { visible: true } },
    sources: {
      webIdentityApiOrigin: serviceOrigins.account,
      webIdentityAuthApiOrigin: serviceOrigins.api,
      testWebIdentityApiOrigin: nonProductionOrigins.test.web,
      testWebIdentityAuthApiOrigin: nonProductionOrigins.test.gateway,
      premiumAccountBaseUrl: PREMIUM_IAM_BASE_URL,
      premiumApiBaseUrl: PREMIUM_IAM_BASE_URL,
      // An empty path keeps the built-in one. A remote override can replace it without a new package.
      premiumBizAccessStatusPath: '',
      premiumAccountContextPath: '',
      premiumClientConfigPath: '',
      premiumTenantCheckBaseUrl: PREMIUM_IAM_BASE_URL,
      // With this URL, the sign-in page offers the premium edition's download instead of its sign-in.
      premiumClientDownloadUrl: isPublicCnBuild ? PREMIUM_CLIENT_DOWNLOAD_URL : '',
    },
  };
}
