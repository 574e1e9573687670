import modes from '../../../resources/profiles/profile.runtime.config.json' with { type: 'json' };
import {
  DEFAULT_LOCAL_IDENTITY_RELEASE_MODE,
  type LocalIdentityReleaseMode,
} from '../identity-phase.ts';
import {
  type BrowserLoginDeployment,
  createNonProductionDeployment,
  type DeploymentEnvironment,
  type DeploymentServices,
  type ProductEndpoint,
  productionLogin,
} from './deployments.ts';
import type { RuntimeModeEntry } from './mode-entry.ts';
import { nonProductionOrigins, premiumOrigins, serviceOrigins } from './origins.ts';
import {
  type LocalizedText,
  PRODUCT_DISPLAY_NAMES,
  PRODUCT_USER_DATA_DIR_BASE,
} from './product.ts';
import type { ProfileRuntime } from './runtime-schema.ts';
import type {
  BrowserSessionBinding,
  HostRuntimeReleases,
  NpmToolRelease,
  OpenPlatformMarketEndpoint,
} from './static-records.ts';

/** All that one distribution of the product brings along. */
export interface ProfileDefinition {
  readonly id: string;
  /** Told to the server, which answers with an override that this version understands. */
  readonly schemaVersion: number;
  readonly hostContractVersion: string;
  /** Absent for a profile that was made for a customer. */
  readonly distribution?: 'official';
  readonly static: StaticProfile;
  readonly runtime: ProfileRuntime | readonly RuntimeModeEntry[];
  readonly plugins: Readonly<Record<string, readonly { readonly id: string }[]>>;
}

/** Settings that only a new package changes; nothing from outside reaches them. */
export interface StaticProfile {
  readonly localIdentityRelease: LocalIdentityReleaseMode;
  /** Kept for each local identity apart, below its profile directory. */
  readonly identityResourceDirectories: readonly string[];
  readonly selectiveAssignableSessionNamespaces: readonly string[];
  readonly privilegedSchemes: readonly {
    readonly scheme: string;
    readonly privileges: Readonly<Record<string, boolean>>;
  }[];
  readonly localOverrideFile?: string;
  /** In place of the application's own list of graphics adapters that cannot draw, and of its file's name. */
  readonly gpuCompatibility?: {
    readonly localConfigFileName?: string;
    readonly blacklist?: readonly { readonly vendorId: string; readonly deviceId: string }[];
  };
  readonly identity: {
    readonly productNameBase: string;
    readonly userDataDirBase: string;
    readonly displayNames: LocalizedText;
    /** What the agent calls itself. */
    readonly assistantName: LocalizedText;
  };
  readonly packaging: {
    readonly deployment?: 'saas' | 'dedicated';
    readonly updateDecisionSourceId?: string;
    readonly updateReleaseLine?: string;
    readonly updateEndpointPolicy?: string;
    readonly packagedUpdateOrigin?: string;
    readonly hostRuntimeReleases?: HostRuntimeReleases;
    readonly npmToolRelease?: NpmToolRelease;
    readonly collaborationLocalCredentialHosts?: readonly string[];
  };
  readonly theme: { readonly allowedThemes: readonly ('light' | 'dark' | 'system')[] };
  readonly endpoints: {
    readonly nuvikwork?: ProductEndpoint;
    readonly deploymentServices?: Readonly<
      Partial<Record<DeploymentEnvironment, DeploymentServices>>
    >;
    readonly openPlatformMarket?: OpenPlatformMarketEndpoint;
  };
  /** Switches that differ from the product's own defaults. */
  readonly compliance: Readonly<Record<string, boolean>>;
  readonly auth: {
    /** Which sign-in origins are one authority, and so share the data of a person. */
    readonly localIdentityAuthorities: readonly {
      readonly id: string;
      readonly origins: readonly string[];
    }[];
    readonly localIdentityAuthorityStrategies: Readonly<Record<string, 'premiumOriginV1'>>;
    readonly localIdentitySessionStrategies: Readonly<Record<string, 'enterprisePremium'>>;
    readonly browserLoginDeployments: Readonly<
      Partial<Record<DeploymentEnvironment, BrowserLoginDeployment>>
    >;
    /** Which sign-in is carried into which of the product's web pages. */
    readonly browserSessionBindings: readonly BrowserSessionBinding[];
  };
  readonly nkappSigningKeys?: readonly NkappSigningKeys[];
}

/** Keys that verify applications without asking the network. */
export interface NkappSigningKeys {
  readonly sourceUrl: string;
  readonly jwks: { readonly keys: readonly JsonWebKey[] };
}

const assistantName = 'NuvikWork';
const { test, staging } = nonProductionOrigins;
const testDeployment = createNonProductionDeployment('test', test.web);
const stagingDeployment = createNonProductionDeployment('staging', staging.web);

/** What every mode starts from. */
export const SHARED_DEFAULT_RUNTIME: ProfileRuntime = {
  agent: {
    policy: {
      vzxStrictReadControl: false,
      messageSteeringEnabled: true,
      mediaGenerationGateway: 'maas-v1',
      nativeTrace: { enabled: true, schemaVersion: 2, captureMode: 'diagnostic' },
    },
  },
  auth: {
    policy: { identitySwitchStrategy: 'telkWeb' },
    sources: {
      webIdentityApiOrigin: serviceOrigins.account,
      webIdentityAuthApiOrigin: serviceOrigins.api,
      testWebIdentityApiOrigin: test.web,
      testWebIdentityAuthApiOrigin: test.gateway,
      premiumAccountBaseUrl: premiumOrigins.production,
      premiumApiBaseUrl: premiumOrigins.production,
      premiumTenantCheckBaseUrl: premiumOrigins.production,
    },
  },
};

export const profileDefinition: ProfileDefinition = {
  id: 'zevudazevud',
  schemaVersion: 1,
  hostContractVersion: '1.0.0',
  distribution: 'official',
  static: {
    localIdentityRelease: DEFAULT_LOCAL_IDENTITY_RELEASE_MODE,
    identityResourceDirectories: ['brand-dna', 'dashboards', 'reference-kits'],
    selectiveAssignableSessionNamespaces: ['ecommerce'],
    privilegedSchemes: [
      { scheme: 'duderoziz-ovivuvuzi', privileges: { standard: true, secure: true } },
    ],
    identity: {
      productNameBase: PRODUCT_USER_DATA_DIR_BASE,
      userDataDirBase: PRODUCT_USER_DATA_DIR_BASE,
      displayNames: PRODUCT_DISPLAY_NAMES,
      assistantName: { default: assistantName, zhHans: assistantName, zhHant: assistantName },
    },
    packaging: {
      deployment: 'saas',
      updateDecisionSourceId: 'clientupgrade',
      updateReleaseLine: 'zevudazevud-public',
      updateEndpointPolicy: 'productDefault',
    },
    theme: { allowedThemes: ['light', 'dark', 'system'] },
    endpoints: {
      nuvikwork: {
        baseUrl: serviceOrigins.api,
        testBaseUrl: test.web,
        stagingBaseUrl: staging.web,
      },
      deploymentServices: {
        production: { configServiceBaseUrl: serviceOrigins.config },
        test: testDeployment.services,
        staging: stagingDeployment.services,
      },
    },
    compliance: {},
    auth: {
      localIdentityAuthorities: [
        { id: 'zevudazev-ud-prod', origins: [serviceOrigins.api] },
        { id: 'zevudazev-ud-daily', origins: [test.gateway, test.web] },
        { id: 'zevudazev-ud-staging', origins: [staging.web] },
        { id: 'nuvikwork-premium-central-prod', origins: [premiumOrigins.production] },
        { id: 'nuvikwork-premium-central-pre', origins: [premiumOrigins.preRelease] },
      ],
      localIdentityAuthorityStrategies: { premiumIam: 'premiumOriginV1' },
      localIdentitySessionStrategies: { premiumIam: 'enterprisePremium' },
      browserLoginDeployments: {
        production: productionLogin,
        test: testDeployment.login,
        staging: stagingDeployment.login,
      },
      // Without a cookie domain: the sign-in of one deployment must never reach another.
      browserSessionBindings: [
        { authOrigin: serviceOrigins.api, webOrigin: serviceOrigins.account },
        { authOrigin: test.gateway, webOrigin: test.web },
        { authOrigin: test.web, webOrigin: test.web },
        { authOrigin: staging.web, webOrigin: staging.web },
      ],
    },
  },
  runtime: modes as readonly RuntimeModeEntry[],
  plugins: {},
};
