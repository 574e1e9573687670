import type { UpdateOffer } from '#shared/updates/update-state.ts';

/** Finds, downloads and installs updates on one kind of installation. It reports its progress as update states. */
export interface UpdateProvider {
  /** Picks up what an earlier run has left, and starts the automatic checks. */
  init(): Promise<void>;
  /** Returns the offered update, or null if there is none or the check was skipped. */
  checkForUpdates(options: { explicit: boolean }): Promise<UpdateOffer | null>;
  downloadUpdate(): Promise<void>;
  /** Restarts into the update that is ready. */
  installUpdate(): Promise<void>;
  /** Returns true once the updater has taken over. */
  isUpdaterRestarting(): boolean;
  /** Returns whether a downloaded or staged update is on the disk. */
  hasInstallableArtifact(): boolean;
  canActivateWithoutElevation(): Promise<boolean>;
  /** Silences the current offer for as long as its plan says. */
  deferCurrentUpdate(): Promise<void>;
  /** Shows the downloaded installer in the file manager, if there is one. */
  revealInstallerPackage(): Promise<void>;
}
