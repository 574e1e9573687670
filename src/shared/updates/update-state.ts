/** Describes a running download or installation. */
export interface UpdateProgress {
  /** The overall progress, from 0 to 100. It never goes back within a download that has a phase. */
  percent: number;
  /** The progress of the current download. It is absent while installing. */
  downloadPercent?: number;
  /** True if `percent` covers several phases. */
  overall: boolean;
  phase?: 'preparing' | 'fullDownload';
  bytesPerSecond: number;
  transferred: number;
  /** Is 0 if the size is unknown. */
  total: number;
  installing: boolean;
}

/** The offered version and how to present it. */
export interface UpdateOffer {
  version: string;
  /** Installs without asking the user. */
  silent?: boolean;
  showTips?: boolean;
  /** The user cannot defer it. */
  mandatory?: boolean;
  forcedKind?: string | null;
  /** Where to get the installer if the installation can only be replaced. */
  reinstallUrl?: string | null;
}

/** Describes this installation. */
export interface InstallInfo {
  installType: string;
  installerKind?: string | null;
  /** The path of the running program. */
  installPath: string | null;
  appDataPath: string | null;
  platform: string;
  version: string;
  isPackaged: boolean;
  /** The messages of the values that could not be read. */
  pathErrors?: Partial<Record<'installPath' | 'appDataPath' | 'installerKind', string>>;
  error?: string;
}

export interface UpdateStrategy {
  canSilentUpdate: boolean;
  installType: string;
  recommendation: string;
  updateFlow: string;
  error?: string;
}

/** Says how this installation may be updated. */
export interface UpdatePolicyState {
  currentVersion: string;
  installInfo: InstallInfo;
  updateStrategy: UpdateStrategy;
  autoUpdateEnabled: boolean;
  distributionChannel: string;
  /** True if an application store updates the installation. */
  storeManaged: boolean;
}

export const AppUpdateStateType = {
  /** Updates are off for this installation. */
  Disabled: 'disabled',
  Idle: 'idle',
  CheckingForUpdates: 'checking-for-updates',
  /** The last check got no usable answer. */
  CheckUnavailable: 'check-unavailable',
  /** The last answer was invalid. */
  CheckRejected: 'check-rejected',
  Error: 'error',
  AvailableForDownload: 'available-for-download',
  Downloading: 'downloading',
  /** A restart applies the update. */
  Ready: 'ready',
  /** The updater has taken over. */
  Restarting: 'restarting',
  /** Only a new installation can bring this one up to date. */
  ReinstallRequired: 'reinstall-required',
} as const;

type TypeOf<Name extends keyof typeof AppUpdateStateType> = (typeof AppUpdateStateType)[Name];

/** How the user gets the installer of a version that cannot be installed in place. */
export interface ReinstallHints {
  /** The web page or file to load it from. */
  reinstallUrl?: string | null;
  hasStartedInstaller?: boolean;
  /** True if the installer is on the disk and may be shown in the file manager. */
  canRevealInstaller?: boolean;
}

/** The fields that each type of state has. */
export type AppUpdateStateFields =
  | { type: TypeOf<'Disabled' | 'CheckingForUpdates'> }
  | {
      type: TypeOf<'Idle'>;
      /** True if the user asked for the check that led here. */
      explicit?: boolean;
      /** The version that the last check reported when it offered nothing. */
      notAvailable?: { version: string };
    }
  | { type: TypeOf<'CheckUnavailable' | 'CheckRejected'>; code: string; explicit?: boolean }
  | { type: TypeOf<'Error'>; message: string; code?: string; explicit?: boolean }
  | { type: TypeOf<'AvailableForDownload' | 'Ready'>; update: UpdateOffer }
  | { type: TypeOf<'Downloading'>; update: UpdateOffer; progress?: UpdateProgress }
  | { type: TypeOf<'Restarting'>; update?: UpdateOffer }
  | ({ type: TypeOf<'ReinstallRequired'> } & ReinstallHints);

/** The update state that every window sees. */
export type AppUpdateState = AppUpdateStateFields & { policy: UpdatePolicyState };

/** Returns the update that the state is about, if any. */
export function getStateUpdate(state: AppUpdateStateFields): UpdateOffer | null {
  return 'update' in state ? (state.update ?? null) : null;
}
