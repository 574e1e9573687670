import type { LocalizedText } from './structure.ts';

/** Names an installation of an application. Updates keep it. */
export interface AppScope {
  readonly appId: string;
  readonly installationId: string;
}

/** Who has made a package, as far as its signature tells. */
export interface AppOrigin {
  readonly origin: 'official' | 'unofficial';
  readonly reason?: 'unsigned' | 'unknown-key' | 'revoked-key';
  /** The id of the key that signed the package. */
  readonly kid?: string;
}

/** Whether an application can be opened now. */
export interface AppLaunch {
  readonly status: 'ready' | 'pending' | 'unavailable';
  /** Such as "disabled", "no-entry", "incompatible" or "activation-failed". */
  readonly reason?: string;
  /** What does not fit, if the reason is "incompatible". */
  readonly compatibilityReason?: string;
}

/** An installed application, as pages show it. */
export interface InstalledAppItem {
  readonly appId: string;
  /** Stays the same when the application is updated. */
  readonly installationId: string;
  /** Changes with each installation and update. */
  readonly revision: string;
  readonly name: string;
  readonly displayName?: LocalizedText;
  readonly description?: string;
  readonly author?: string;
  readonly iconUrl?: string;
  readonly installedAt?: string;
  readonly version: string;
  readonly enabled: boolean;
  readonly canReplace: boolean;
  readonly canUninstall: boolean;
  readonly originVerification?: AppOrigin;
  readonly presentation?: { readonly hidden?: boolean };
  readonly launch: AppLaunch;
  /** Set if the application comes from another source than the market, which then offers no updates for it. */
  readonly installationSource?: { readonly provider: string; readonly appId?: unknown };
  /** True if the user has installed the application from a file, and may debug its code. */
  readonly isFromFile?: boolean;
}

/** "undecided" until the service has said whether the identity may use applications. */
export type AppsStatus = 'undecided' | 'disabled' | 'pending' | 'ready';

/** A release that the user can install for a quarter of an hour. */
export interface OfferedRelease {
  readonly version: string;
  /** Names exactly this release when it is installed. */
  readonly packageRef: string;
  /** The manifest as it stands in the package. */
  readonly nkappRawMeta: Readonly<Record<string, unknown>>;
  /** The servers that the pages of the tools may reach, if the market knows them. */
  readonly toolPageServers?: readonly string[];
  readonly sizeBytes?: number;
  readonly notes?: string;
}

export type AppOperationType = 'install' | 'update' | 'uninstall' | 'enable' | 'disable';

export interface AppOperation {
  readonly operationId: string;
  readonly appId: string;
  readonly type: AppOperationType;
  readonly state: 'queued' | 'running' | 'succeeded' | 'failed' | 'cancelled';
  readonly createdAt: string;
  readonly updatedAt: string;
  readonly warnings: readonly string[];
  /** Says why the operation failed. */
  readonly error?: string;
}

/** A package from a file, which the user may install after having read what it is. */
export interface SelectedAppPackage {
  readonly token: string;
  readonly archiveSha256: string;
  readonly appId: string;
  readonly version: string;
  readonly manifest: Readonly<Record<string, unknown>>;
  readonly toolPageServers: readonly string[];
  readonly originVerification: AppOrigin;
  /** The version that the package would replace. Anybody can give a package the id of another application. */
  readonly installedVersion?: string;
  readonly installedName?: string;
  /** True if an application of another id has the same name. */
  readonly hasNamesake?: boolean;
  /** True if a removed application of the same id has left its data. */
  readonly findsData?: boolean;
  readonly installedRevision?: string;
  /** True if that version was verified, and the package is not. */
  readonly replacesOfficial?: boolean;
}

export type PackageFailure = 'incompatible' | 'protected' | 'changed' | 'invalid' | 'failed';

/** One of several packages that were opened together. */
export interface OpenedBundleItem {
  /** The path of the file. */
  readonly id: string;
  readonly status: 'ready' | 'installed' | 'failed';
  readonly failure?: PackageFailure;
  /** Missing if the file cannot be read as a package. */
  readonly package?: Omit<SelectedAppPackage, 'token'>;
}

/** Packages that were opened together, and that the user is asked about together. */
export interface OpenedBundle {
  readonly requestId: string;
  readonly revision: number;
  readonly phase: 'select' | 'installing';
  readonly items: readonly OpenedBundleItem[];
}
