import type { AppSidebarEntry } from '#shared/apps/views.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AppCatalog } from '../../views/app-catalogs.ts';
import type { PackageInspection } from '../inspect.ts';
import type { InstallOrigin, OriginVerification } from '../signatures/origin-verification.ts';
import type { InstallResult, PackageInstallOptions } from '../store/install-package.ts';
import type { InstallationRecord } from '../store/installation-record.ts';
import type { AppPackageManager } from '../store/package-manager.ts';
import type { InstalledAppHost } from './app-host-port.ts';
import type { ConnectorApplication, InstalledCatalogEntry } from './catalogs.ts';

/** A package that the user has opened, and where it comes from. */
export interface LocalArchivePreview {
  readonly inspection: PackageInspection;
  readonly origin: InstallOrigin;
}

export interface LifecycleInstallOptions extends Omit<PackageInstallOptions, 'originVerification'> {
  readonly originVerification?: OriginVerification;
  /** Asks the user about the origin of the package before it is installed. */
  readonly verifyOrigin?: boolean;
  /** The origin that the user has approved already. */
  readonly approvedOrigin?: InstallOrigin;
}

export interface InstallOutcome extends InstallResult {
  /** "activation-failed" says that the application was installed, but does not run. */
  readonly warnings: readonly 'activation-failed'[];
}

export interface LifecycleOptions<Settings> {
  readonly packageStore: AppPackageManager;
  readonly runtime: InstalledAppHost;
  readonly logger: Pick<CategoryLogger, 'info' | 'warn' | 'error'>;
  /** Holds what the lifecycle remembers about the applications of the identity. */
  readonly stateDirectory: string;
  readonly installedCatalog?: AppCatalog<InstalledCatalogEntry>;
  readonly sidebarCatalog?: AppCatalog<AppSidebarEntry>;
  /** Applications that can be neither disabled nor removed. */
  readonly protectedAppIds?: ReadonlySet<string>;
  /** Applications that the product installs by itself. */
  readonly builtinAppIds?: ReadonlySet<string>;
  /** Waits while the sign-in of the identity is paused. */
  readonly waitForAuthorization?: (signal?: AbortSignal) => Promise<void>;
  /** Old versions are deleted only while applications are switched on. */
  readonly isPlatformEnabled?: () => boolean;
  readonly prepareInstallOrigin?: (
    inspect: (verification: OriginVerification) => Promise<PackageInspection>,
    installed: readonly InstallationRecord[],
  ) => Promise<LocalArchivePreview>;
  readonly installWithOriginVerification?: (
    signal: AbortSignal,
    confirmedInstall: (verification: OriginVerification) => Promise<InstallOutcome>,
    approvedOrigin?: InstallOrigin,
  ) => Promise<InstallOutcome>;
  readonly access?: (appId: string) => { readonly visible: boolean; readonly enabled: boolean };
  readonly assertInstalledAccess?: (record: InstallationRecord) => void;
  readonly connectors?: {
    setApplications: (applications: readonly ConnectorApplication[]) => void;
  };
  readonly isHostIntegration?: (appId: string) => boolean;
  /** Initialises applications that were installed before receipts were kept. */
  readonly initializeMissingReceipts?: boolean;
  readonly settings?: Settings;
  /** Installs the updates that wait for the start of the application, and returns them. */
  readonly installStartupUpdates?: (
    records: readonly InstallationRecord[],
    signal: AbortSignal,
  ) => Promise<readonly InstallResult[]>;
}
