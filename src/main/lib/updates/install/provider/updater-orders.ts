import type { CategoryLogger } from '#shared/logger.ts';
import {
  type UpdaterConfiguration,
  UpdaterMode,
  type UpdaterReport,
} from '#shared/updates/updater-program.ts';
import { pickDownloadResources } from '../../state/check/update-decision.ts';
import type { InstallationInfo } from '../../state/install-info.ts';
import { spawnMacSupervisor } from '../mac-supervisor.ts';
import type { Installable } from './installable.ts';
import { findAttempt, toAttemptFields } from './update-attempts.ts';
import { runUpdater } from './updater-session.ts';

interface Options {
  installation: Pick<InstallationInfo, 'installRoot' | 'resolveHelperBinaryPath'>;
  getRunningVersion: () => string;
  /** Returns the release line that the profile names. */
  getReleaseLine: () => string;
  isOverseas: boolean;
  isPackaged: boolean;
  platform: string;
  logsDirectory: string;
  spawnSupervisor?: typeof spawnMacSupervisor;
  log: CategoryLogger;
}

/** Tells the updater, a program of its own, what to install or to activate. */
export class UpdaterOrders {
  readonly #options: Options;

  constructor(options: Options) {
    this.#options = options;
  }

  /** Describes the installation of an offer. Returns undefined if it has no package for this copy. */
  describeInstallation({
    offer,
    resources,
    action,
  }: Installable): UpdaterConfiguration | undefined {
    const running = this.#options.getRunningVersion();
    const picked = pickDownloadResources(resources, running);
    if (!picked) {
      this.#options.log.warn(
        '[NativeUpdater] buildDirectInstallConfig skipped: no downloadable resource in upgrade info',
      );
      return undefined;
    }
    const { full, delta } = picked;
    const mode = delta ? UpdaterMode.DirectInstallDelta : UpdaterMode.DirectInstall;
    return {
      ...this.#configure(mode, offer.version),
      direct_install_url: full.url,
      direct_install_size: full.size,
      direct_install_sha512: full.sha512,
      ...(full.md5 && { direct_install_md5: full.md5 }),
      ...(action === 'rollback' && { is_rollback: true }),
      ...(delta && {
        delta_install_url: delta.url,
        delta_install_sha512: delta.sha512,
        delta_from_version: running,
      }),
    };
  }

  /** Activates the version, and repairs it with the packages of its offer if it has been damaged since. */
  activate(version: string, offered: Installable | undefined) {
    const installable = offered?.offer.version === version ? offered : undefined;
    const configuration = installable && this.describeInstallation(installable);
    const { platform, log } = this.#options;
    if (!configuration && platform === 'darwin') {
      log.info(
        '[NativeUpdater] macOS: rebuilding minimal finalize config from disk-staged version',
        { stagedVersion: version },
      );
    }
    const mode = UpdaterMode.DirectInstallFinalize;
    const order = {
      ...(configuration ?? this.#configure(mode, version)),
      ...toAttemptFields(findAttempt(version)),
      mode,
    };
    return this.run(order, () => {});
  }

  /** On macOS, activates the version once the application has quit. Returns whether that was arranged. */
  activateAfterQuit(stagedVersion: string): boolean {
    const { installation, isPackaged, logsDirectory, log, platform } = this.#options;
    const { spawnSupervisor = spawnMacSupervisor } = this.#options;
    const updaterBinaryPath = installation.resolveHelperBinaryPath();
    if (!updaterBinaryPath) {
      log.warn('[NativeUpdater] Skip quit-finalize: Updater binary not found');
      return false;
    }
    log.info('[NativeUpdater] Spawning quit-finalize supervisor for staged update', {
      stagedVersion,
    });
    const configuration = {
      ...this.#configure(UpdaterMode.DirectInstallFinalizeStagedOnly, stagedVersion),
      ...toAttemptFields(findAttempt(stagedVersion)),
    };
    const action = {
      kind: 'finalize',
      updaterBinaryPath,
      configJson: JSON.stringify(configuration),
    } as const;
    return spawnSupervisor(action, 'nuvikwork-finalize', {
      isPackaged,
      logsDirectory,
      log,
      platform,
    });
  }

  run(configuration: UpdaterConfiguration, onReport: (report: UpdaterReport) => void) {
    const program = this.#options.installation.resolveHelperBinaryPath();
    if (!program) {
      return Promise.resolve({ isDone: false, message: 'The updater is missing' } as const);
    }
    const { logsDirectory } = this.#options;
    return runUpdater(program, configuration, { onReport, logsDirectory });
  }

  #configure(mode: UpdaterConfiguration['mode'], version: string): UpdaterConfiguration {
    const { getRunningVersion, isOverseas, installation, getReleaseLine } = this.#options;
    return {
      current_version: getRunningVersion(),
      is_overseas: isOverseas,
      install_root: installation.installRoot,
      mode,
      direct_install_version: version,
      release_line: getReleaseLine(),
    };
  }
}
