import type { ComputerUseReleases } from './manifest/computer-use-release.ts';
import type { LocalIdentityReleaseMode } from '../identity-phase.ts';
import type { AppEdition } from './app-edition.ts';
import type {
  BrowserLoginDeployment,
  BrowserLoginOverrides,
  ByEnvironment,
  DeploymentServices,
  ProductEndpoint,
} from './deployments.ts';
import type { LocalIdentityAuthority } from './manifest/local-identity-authorities.ts';
import type { NkappSigningKeys } from './manifest/nkapp-runtime.ts';
import type { RuntimeModeEntry } from './mode-entry.ts';
import type { MigrationSource } from './plugin-kinds/migration-source.ts';
import type { LocalizedText } from './product.ts';
import type { ProfileRuntime } from './runtime-schema.ts';
import type {
  BrowserSessionBinding,
  HostRuntimeReleases,
  KpwRelease,
  NpmToolRelease,
  OpenPlatformMarketEndpoint,
} from './static-records.ts';

/** The whole packaged configuration of one distribution of the product. */
export interface ProfileDefinition {
  readonly id: string;
  /** Sent to the server, so that it answers with an override that this version understands. */
  readonly schemaVersion: number;
  readonly hostContractVersion: string;
  /** Absent in a customer profile. */
  readonly distribution?: 'official';
  readonly static: StaticProfile;
  readonly runtime: ProfileRuntime | readonly RuntimeModeEntry[];
  readonly plugins: { readonly [Kind in keyof PluginKinds]?: readonly PluginKinds[Kind][] };
}

/** Maps each plug-in kind to the record that declares one plug-in of it. */
export interface PluginKinds {
  'migration-source': MigrationSource;
}

/** The settings that only a new package can change. Remote overrides never reach them. */
export interface StaticProfile {
  readonly nkappSigningKeys?: readonly NkappSigningKeys[];
  readonly localIdentityRelease: LocalIdentityReleaseMode;
  /** Directories that each local identity has its own copy of. */
  readonly identityResourceDirectories?: readonly string[];
  readonly selectiveAssignableSessionNamespaces?: readonly string[];
  /** The directories outside the identities that the product keeps for all accounts, relative to a root. */
  readonly sharedMigrationDirectories?: readonly {
    readonly root: 'userData' | 'sdkRoot';
    readonly path: string;
  }[];
  readonly privilegedSchemes?: readonly {
    readonly scheme: string;
    readonly privileges: Readonly<Record<string, boolean>>;
  }[];
  readonly localOverrideFile?: string;
  /** The lowest layer of an account's override, by the tier of its edition. */
  readonly editionOverrides?: Partial<Record<AppEdition['tier'], ProfileRuntime>>;
  /** Replaces the built-in list of unusable graphics adapters and the name of its local file. */
  readonly gpuCompatibility?: {
    readonly localConfigFileName?: string;
    readonly blacklist?: readonly { readonly vendorId: string; readonly deviceId: string }[];
  };
  readonly identity: {
    readonly productNameBase: string;
    readonly userDataDirBase: string;
    readonly displayNames: LocalizedText;
    /** The name that the agent uses for itself. */
    readonly assistantName: LocalizedText;
  };
  readonly packaging: Packaging;
  readonly theme: {
    readonly brandBase: string | null;
    readonly brandScaleOverride: Readonly<Record<string, string>> | null;
    readonly allowedThemes: readonly ('light' | 'dark' | 'system')[];
  };
  readonly endpoints: {
    readonly openPlatformMarket?: OpenPlatformMarketEndpoint;
    readonly deploymentServices?: ByEnvironment<DeploymentServices>;
    /** The deployment that "dev" is derived from. Without it the profile has no "dev". */
    readonly developmentTemplate?: 'staging';
    readonly nuvikwork?: ProductEndpoint;
  };
  /** Holds only the switches that differ from the product's defaults. */
  readonly compliance: Readonly<Record<string, boolean>>;
  readonly auth: {
    readonly localIdentityAuthorities: readonly LocalIdentityAuthority[];
    readonly localIdentityAuthorityStrategies: Readonly<Record<string, 'premiumOriginV1'>>;
    readonly localIdentitySessionStrategies: Readonly<Record<string, 'enterprisePremium'>>;
    readonly browserLoginDeployments?: ByEnvironment<BrowserLoginDeployment>;
    readonly developmentBrowserLoginOverrides?: BrowserLoginOverrides;
    readonly browserSessionBindings: readonly BrowserSessionBinding[];
  };
}

interface Packaging {
  readonly hostRuntimeReleases?: HostRuntimeReleases;
  readonly computerUseReleases?: ComputerUseReleases;
  readonly npmToolRelease?: NpmToolRelease;
  /** The workspace's command-line tool. Without a release, the product does not offer it. */
  readonly kpwRelease?: KpwRelease;
  readonly kpwBundledRuntime?: boolean;
  readonly deployment?: 'saas' | 'dedicated';
  readonly updateDecisionSourceId?: string;
  readonly updateReleaseLine?: string;
  readonly updateEndpointPolicy?: string;
  readonly packagedUpdateOrigin?: string | null;
  readonly appId?: string;
  readonly updateFeedUrl?: string;
  readonly policyEndpoint?: string | null;
  readonly policySigningPublicKey?: string | null;
  /** The public key of speech recognition. With null, that feature uses its built-in key. */
  readonly vabuPublicKey?: string | null;
  readonly collaborationLocalCredentialHosts?: readonly string[];
}
