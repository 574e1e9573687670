import { renameSync } from 'node:fs';
import path from 'node:path';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { isValidUpgradeVersion } from '#shared/profile/release-version.ts';
import type { DownloadResource } from '#shared/updates/update-query.ts';
import type { UpdateOffer } from '#shared/updates/update-state.ts';
import {
  buildProgress,
  type DownloadProgress,
  updateDownloadSpeed,
} from '../../state/update-progress.ts';
import type { AppUpdateStateService } from '../../state/update-state-service.ts';
import { downloadPackage } from '../updater/download.ts';
import { launchInstaller, revealDebInFileManager } from './launch-installer.ts';

export interface InstallerDeliveryContext {
  stateService: Pick<AppUpdateStateService, 'setDownloading' | 'setReinstallRequired'>;
  setLastExplicit: (isExplicit: boolean) => void;
  setLastDecisionFlags: (flags: Partial<UpdateOffer>) => void;
  clearLastUpgradeInfo: () => void;
  /** A private directory, in which nobody else can replace the installer. */
  directory: string;
  fetch: typeof fetch;
  platform?: string;
  launch?: typeof launchInstaller;
}

export interface ReinstallRequest {
  installerResource: DownloadResource;
  version: string;
  explicit: boolean;
  forced: boolean;
  reinstallUrl: string | null;
}

const extensions: Readonly<Record<string, string>> = { win32: 'exe', darwin: 'dmg' };
const progressIntervalMs = 200;
const log = createCategoryLogger('DedicatedInstaller');

/** Downloads a complete installer, checks it and starts it beside the running application. */
export class InstallerDelivery {
  readonly #context: InstallerDeliveryContext;
  /** The version of the last installer. */
  #version: string | undefined;
  #launched = false;
  #installer: string | undefined;

  constructor(context: InstallerDeliveryContext) {
    this.#context = context;
  }

  /** Returns whether an installer was started. */
  hasLaunched(): boolean {
    return this.#launched;
  }

  get hasInstaller(): boolean {
    return this.#installer !== undefined;
  }

  /** Returns whether the installer was started. If not, the state says where the user finds it. */
  async runReinstall(request: ReinstallRequest): Promise<boolean> {
    const { installerResource, version, explicit, forced, reinstallUrl } = request;
    const { platform = process.platform, launch = launchInstaller } = this.#context;
    const flags = { mandatory: forced, reinstallUrl };
    this.#context.setLastExplicit(explicit);
    this.#context.setLastDecisionFlags(flags);
    this.#version = version;
    this.#launched = false;
    // The download deletes it.
    this.#installer = undefined;
    try {
      if (!isValidUpgradeVersion(version)) throw new Error(`"${String(version)}" is not a version`);
      const kind = extensions[platform] ?? 'deb';
      this.#installer = await this.#download(installerResource, { version, ...flags }, kind);
      this.#launched = await launch(this.#installer, kind);
    } catch (error) {
      log.error('[DedicatedInstaller] Failed to get the installer', {
        version,
        error: errorMessage(error),
      });
    }
    if (this.#launched) this.#context.clearLastUpgradeInfo();
    this.announce(version, reinstallUrl);
    return this.#launched;
  }

  /** Tells the user that a new version has to be installed by hand, and how far that has come. */
  announce(version: string, reinstallUrl: string | null): void {
    const isKnown = version === this.#version;
    const isOffered = AppProfile.policy.upgradeDedicatedRevealInstallerButton() !== false;
    this.#context.stateService.setReinstallRequired({
      reinstallUrl,
      hasStartedInstaller: isKnown && this.#launched,
      canRevealInstaller: isKnown && isOffered && this.#installer !== undefined,
    });
  }

  /** Shows the downloaded installer in the file manager. Returns false if there is none, or if that fails. */
  async reveal(): Promise<boolean> {
    const { platform = process.platform } = this.#context;
    if (this.#installer === undefined) return false;
    if (platform === 'linux') return revealDebInFileManager(this.#installer);
    await getShell().app.showInFolder(this.#installer);
    return true;
  }

  async #download(
    { url, sha512, md5, size }: DownloadResource,
    offer: UpdateOffer,
    kind: string,
  ): Promise<string> {
    const { stateService, directory, fetch } = this.#context;
    const progress: DownloadProgress = { totalBytes: size };
    const file = await downloadPackage(
      { url, sha512, md5, size, maxSize: size },
      {
        directory,
        fetch,
        onProgress(transferred, total) {
          const now = Date.now();
          // Every window shows it.
          if (now - (progress.lastProgressAt ?? 0) < progressIntervalMs && transferred < total)
            return;
          const bytesPerSecond = updateDownloadSpeed(progress, transferred, now);
          const fraction = transferred / total;
          stateService.setDownloading(
            offer,
            buildProgress(progress, fraction, transferred, { bytesPerSecond }),
          );
        },
      },
    );
    // Installers are recognised by their extension.
    const installer = path.join(directory, `nuvikwork-${offer.version}.${kind}`);
    renameSync(file, installer);
    return installer;
  }
}
