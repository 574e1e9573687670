import type { InstalledAppItem } from '#shared/apps/installed-apps.ts';
import type { AppManifest } from '#shared/apps/manifest.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { PackageInspection } from '../inspect.ts';
import type { OriginVerification } from '../signatures/origin-verification.ts';

/** An installed package, as its record describes it. */
export interface InstalledPackage {
  readonly appId: string;
  readonly installationId: string;
  /** The change that has installed this version. */
  readonly operationId: string;
  readonly archiveSha256: string;
  readonly name: string;
  readonly version: string;
  readonly manifest: AppManifest;
}

/** An installed application, as the lifecycle publishes it. */
export interface InstalledAppRecord extends InstalledAppItem {
  readonly archiveSha256: string;
  readonly operationId: string;
  readonly permissions: readonly string[];
  readonly views: readonly { readonly viewId: string; readonly title: string }[];
  /** The view that users open first. */
  readonly defaultView?: string;
}

/** The installation that a caller has seen. */
export type ExpectedInstallation = Pick<InstalledPackage, 'installationId' | 'operationId'>;

/** A checked package just before it becomes the current version. */
export interface InstallCandidate {
  readonly inspection: PackageInspection;
  readonly previous?: ExpectedInstallation & Pick<InstalledPackage, 'archiveSha256'>;
}

export interface UninstallOptions {
  readonly expectedInstallation?: ExpectedInstallation;
  /** Also deletes what the application has stored. */
  readonly removeData?: boolean;
}

export interface DamagedApp {
  readonly appId: string;
  readonly revision: string;
  /** True if installing the application again repairs it. */
  readonly canRepair: boolean;
  readonly canRemove: boolean;
}

/** The installed packages of an identity. */
export interface PackageStore {
  list(): Promise<readonly InstalledPackage[]>;
  /** Checks a package without installing it. */
  inspectLocalArchive(
    archivePath: string,
    originVerification: OriginVerification,
    signal?: AbortSignal,
  ): Promise<PackageInspection>;
}

/** What runs, installs and removes the applications of an identity. */
export interface PackageLifecycle {
  readonly managementSnapshot: {
    /** "unsupported" stands for a system on which applications cannot run. */
    readonly status: 'unsupported' | 'pending' | 'ready';
    readonly items: readonly InstalledAppRecord[];
  };
  onManagementChanged(listener: () => void): Dispose;
  /** Returns why this version of the application did not start, if it did not. */
  getActivationFailure(appId: string, operationId: string): string | undefined;
  install(
    archivePath: string,
    options: {
      /** "abort" refuses to replace an installed application. */
      readonly conflictStrategy: 'replace' | 'abort';
      readonly expectedArchiveSha256: string;
      readonly originVerification: OriginVerification;
      readonly beforeCommit?: (candidate: InstallCandidate) => void | Promise<void>;
      readonly signal?: AbortSignal;
    },
  ): Promise<{ readonly warnings: readonly string[] }>;
  uninstall(appId: string, options: UninstallOptions): Promise<unknown>;
  enable(appId: string): Promise<void>;
  disable(appId: string): Promise<void>;
  listDamaged(): Promise<readonly DamagedApp[]>;
  removeDamaged(target: Pick<DamagedApp, 'appId' | 'revision'>): Promise<void>;
}
