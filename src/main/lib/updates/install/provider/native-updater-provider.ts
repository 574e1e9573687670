import path from 'node:path';
import type { CommittedAuthContextSnapshot } from '#main/auth/signed-in-account.ts';
import type { Listen } from '#platform/shell/api.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AppProfileFacade } from '#shared/profile/app-profile.ts';
import { toTrimmedText } from '#shared/json.ts';
import { UpgradeAction } from '#shared/updates/update-query.ts';
import { AppUpdateStateType, type UpdateOffer } from '#shared/updates/update-state.ts';
import { UpdaterMode, type UpdaterReport } from '#shared/updates/updater-program.ts';
import type { UpdateChecks } from '../../state/check/update-checks.ts';
import type { InstallationInfo } from '../../state/install-info.ts';
import {
  buildProgress,
  classifyDownloadError,
  classifyUpdaterFailure,
  type DownloadProgress,
  startFullFallback,
  type UpdaterFailure,
  updateDownloadSpeed,
} from '../../state/update-progress.ts';
import type { UpdateProvider } from '../../state/update-provider.ts';
import type { AppUpdateStateService } from '../../state/update-state-service.ts';
import type {
  InstallerDelivery,
  InstallerDeliveryContext,
  ReinstallRequest,
} from '../installers/installer-delivery.ts';
import { resolveUpgradeFlowStrategy } from '../installers/flow-strategy.ts';
import {
  clearDedicatedNotifyDeferred,
  isDedicatedNotifyDeferred,
} from '../installers/notify-deferral.ts';
import type { spawnMacSupervisor } from '../mac-supervisor.ts';
import {
  isDeferred,
  markAttemptAwaitingActivation,
  markDeferred,
  readAndResolveOutcome,
  readReinstallReceipt,
  recordPendingOutcome,
  removePendingUpdateAttempt,
  type UpdateScope,
} from '../records/update-records.ts';
import { resolveStagedVersion, unstageVersion } from '../staged-version.ts';
import { cleanUpVersions } from '../version-retention.ts';
import {
  type AutoCheckScheduler,
  resolveAutoCheckSchedulerStrategy,
} from './auto-check-scheduler.ts';
import {
  type Decided,
  findInstaller,
  type Installable,
  isOutdated,
  isWithdrawn,
  toInstallable,
} from './installable.ts';
import { hasStartedInstaller, toAttemptFields, UpdateAttempts } from './update-attempts.ts';
import { UpdateReports } from './update-reports.ts';
import { UpdaterOrders } from './updater-orders.ts';

interface Deps {
  stateService: AppUpdateStateService;
  checks: Pick<UpdateChecks, 'check'>;
  installation: Pick<
    InstallationInfo,
    'installRoot' | 'resolveHelperBinaryPath' | 'canSilentUpdate'
  >;
  profile: AppProfileFacade;
  getRunningVersion: () => string;
  getAuthContext: () => CommittedAuthContextSnapshot | null;
  onSignedIn: Listen;
  isPackaged: boolean;
  isOverseas: boolean;
  isAutoUpdateEnabled: () => boolean;
  /** Runs an operation unless a migration of the user's data forbids it. Otherwise returns `skipped`. */
  runGuarded: <Result, Skipped>(
    operation: () => Result,
    skipped: Skipped,
    isAutomatic: boolean,
  ) => Result | Skipped;
  /** Quits the application, which may ask about running tasks, and starts it again. */
  restart: (onCertain: () => void) => Promise<void>;
  /** Called as soon as no migration can start in this process any more. */
  onRestartCommitted: () => void;
  /** A private directory for completion markers and installers. */
  directory: string;
  logsDirectory: string;
  fetch: typeof fetch;
  /** Sends an event at once, because the application may end soon. Never rejects. */
  track: (event: { event_type: string } & Record<string, unknown>) => void;
  log: CategoryLogger;
  platform?: string;
  launchInstaller?: InstallerDeliveryContext['launch'];
  spawnSupervisor?: typeof spawnMacSupervisor;
}

const hindersInstallers = /ENOSPC|EDQUOT|already installing/;
const cleanUpDelayMs = 5 * 60_000;

/** Updates packaged copies on Windows, macOS and Linux by way of the updater, a program of its own. */
export class NativeUpdaterProvider implements UpdateProvider {
  readonly #deps: Deps;
  readonly #platform: string;
  readonly #checks = new SingleFlight<'check', UpdateOffer | null>();
  readonly #downloads = new SingleFlight<'download', void>();
  #installable: Installable | undefined;
  #lastDecided: Decided | undefined;
  #flags: Partial<UpdateOffer> = {};
  #readyVersion: string | null = null;
  #isRestarting = false;
  /** True if the user asked for the last check or for the download. */
  #isExplicit = false;
  readonly #attempts: UpdateAttempts;
  readonly #orders: UpdaterOrders;
  readonly #reports: UpdateReports;
  readonly #scheduler: AutoCheckScheduler;
  #delivery: InstallerDelivery | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#platform = deps.platform ?? process.platform;
    const { profile, isAutoUpdateEnabled, log } = deps;
    this.#attempts = new UpdateAttempts({ ...deps, getScope: () => this.#scope() });
    this.#orders = new UpdaterOrders({
      ...deps,
      platform: this.#platform,
      getReleaseLine: () => profile.updateReleaseLine,
    });
    const strategy = resolveAutoCheckSchedulerStrategy(
      profile.effective?.upgrade?.policy?.autoCheckScheduler,
    );
    this.#reports = new UpdateReports({ ...deps, schedulerId: strategy.id });
    this.#scheduler = strategy.create({
      getTiming: () => profile.policy.upgradeAutoCheck(),
      isAutoUpdateEnabled,
      check: () => this.checkForUpdates({ explicit: false }),
      log,
    });
  }

  async init(): Promise<void> {
    const { isPackaged, getRunningVersion, stateService, onSignedIn } = this.#deps;
    if (!isPackaged) {
      stateService.setDisabled();
      return;
    }
    const running = getRunningVersion();
    const outcome = readAndResolveOutcome(running);
    if (outcome) this.#deps.log.info('[NativeUpdater] Last update', outcome);
    // The next check names the plan that has been applied.
    this.#attempts.settle(this.#findStaged());
    setTimeout(() => void this.#cleanUp(running), cleanUpDelayMs).unref();
    this.#reports.publishDiagnostics('none', undefined);
    if (this.#findStaged()) this.#enterReady();
    this.#scheduler.armFirst();
    onSignedIn(() => this.#scheduler.armAfterSignIn());
  }

  async checkForUpdates({ explicit }: { explicit: boolean }): Promise<UpdateOffer | null> {
    const { isPackaged, runGuarded } = this.#deps;
    if (!isPackaged || this.#isRestarting) return null;
    // The running download has an answer already.
    if (this.#downloads.isRunning('download')) return this.#installable?.offer ?? null;
    const check = () => this.#checks.run('check', () => this.#check(explicit));
    return runGuarded(check, Promise.resolve(null), !explicit);
  }

  async downloadUpdate(): Promise<void> {
    this.#isExplicit = true;
    await this.#download();
  }

  /** Activates the version that is ready, and restarts unless the user keeps the application open. */
  async installUpdate(): Promise<void> {
    const { restart, runGuarded, onRestartCommitted, stateService, installation } = this.#deps;
    if (!this.hasInstallableArtifact()) await this.downloadUpdate();
    const version = this.#findStaged();
    if (!version || this.#isRestarting) return;
    const activate = async (): Promise<void> => {
      // What an administrator has installed is active already.
      const outcome = (await installation.canSilentUpdate())
        ? await this.#orders.activate(version, this.#installable)
        : ({ isDone: true } as const);
      if (!outcome.isDone) {
        this.#markUpgradeFailure(outcome.message, version);
        throw new Error(outcome.message);
      }
      await restart(() => {
        this.#isRestarting = true;
        onRestartCommitted();
        stateService.setRestarting({ ...this.#flags, version });
      });
    };
    await runGuarded(activate, Promise.resolve(), false);
  }

  isUpdaterRestarting(): boolean {
    return this.#isRestarting;
  }

  hasInstallableArtifact(): boolean {
    return this.#findStaged() !== null;
  }

  async canActivateWithoutElevation(): Promise<boolean> {
    // Except on macOS, a version on the disk is the one that starts next.
    const isActive = this.#platform !== 'darwin' && this.#findStaged(null) !== null;
    return isActive || this.#deps.installation.canSilentUpdate();
  }

  async deferCurrentUpdate(): Promise<void> {
    const { log, getAuthContext } = this.#deps;
    const { accountId } = getAuthContext() ?? {};
    const { decision, plan } = this.#lastDecided ?? {};
    const isUpgrade = decision?.action === UpgradeAction.Upgrade && !decision.forceUpgrade;
    if (!isUpgrade || !accountId) return;
    const { planRevision, silenceDays } = plan ?? {};
    const scope = this.#scope();
    if (scope && typeof planRevision === 'string' && typeof silenceDays === 'number') {
      markDeferred(scope, planRevision, silenceDays);
      log.info('[NativeUpdater] Update deferred by user', { planRevision, silenceDays });
    }
    resolveUpgradeFlowStrategy().recordNotifyCooldown(accountId);
    this.#flags = { ...this.#flags, showTips: false };
    const { stateService } = this.#deps;
    const { state } = stateService;
    if (this.#findStaged()) this.#enterReady();
    else if (state.type === AppUpdateStateType.AvailableForDownload)
      stateService.setAvailableForDownload({ ...state.update, showTips: false });
  }

  async revealInstallerPackage(): Promise<void> {
    await this.#delivery?.reveal();
  }

  /** On macOS, activates the staged version once the application has quit. Returns whether that was arranged. */
  spawnQuitFinalize(): boolean {
    const { isPackaged, log, onRestartCommitted } = this.#deps;
    if (this.#platform !== 'darwin' || !isPackaged) return false;
    if (this.#downloads.isRunning('download')) {
      log.info('[NativeUpdater] Skip quit-finalize: an updater session is running');
      return false;
    }
    const stagedVersion = this.#findStaged(null);
    if (!stagedVersion) return false;
    const hasStarted = this.#orders.activateAfterQuit(stagedVersion);
    if (hasStarted) onRestartCommitted();
    return hasStarted;
  }

  async #check(explicit: boolean): Promise<UpdateOffer | null> {
    const { stateService, checks } = this.#deps;
    stateService.setCheckingForUpdates();
    const scope = this.#scope();
    const result = await checks.check((scope && readReinstallReceipt(scope)) ?? undefined);
    const answer = result.kind === 'decision' ? result.decision.action : result.code;
    this.#reports.publishDiagnostics(answer, this.#lastDecided);
    if (result.kind !== 'decision') {
      const failure = { code: result.code, explicit };
      if (result.kind === 'unavailable') stateService.setCheckUnavailable(failure);
      else stateService.setCheckRejected(failure);
      // What has been downloaded can still be installed.
      if (this.#findStaged()) this.#enterReady();
      this.#scheduler.armNextAutoPoll();
      return null;
    }
    this.#lastDecided = result;
    this.#scheduler.setServiceInterval(result.decision.nextReqIntervalMs);
    this.#scheduler.armNextAutoPoll();
    return this.#follow(result, explicit);
  }

  async #follow(decided: Decided, explicit: boolean): Promise<UpdateOffer | null> {
    const { decision } = decided;
    const offered = toTrimmedText(decision.upgradeInfo?.version);
    this.#isExplicit = explicit;
    await this.#dropWithdrawn(decided);
    if (decision.action === UpgradeAction.Reinstall && findInstaller(decision))
      return this.#handleInstallerRoute(decided, offered, explicit);
    const isDue = explicit || decision.forceUpgrade || !this.#isSilenced(decided);
    const installable =
      isDue && !isOutdated(decision, this.#findStaged()) ? toInstallable(decided) : undefined;
    if (installable && installable.offer.version !== this.#deps.getRunningVersion())
      return this.#offer(installable);
    // Neither an installer nor a package helps here, only the user.
    if (isDue && decision.action === UpgradeAction.Reinstall)
      this.#getDelivery().announce(offered, toTrimmedText(decision.reinstallUrl) || null);
    else this.#preserveStagedOrSetIdle(offered, explicit);
    return null;
  }

  /** Keeps the next start from running a version that its publisher has withdrawn meanwhile. */
  async #dropWithdrawn({ decision }: Decided): Promise<void> {
    const { installation, getRunningVersion, log } = this.#deps;
    const [staged, running] = [this.#findStaged(), getRunningVersion()];
    // If the running version is withdrawn, too, only the offered one helps.
    if (!staged || !isWithdrawn(decision, staged) || isWithdrawn(decision, running)) return;
    if (!(await unstageVersion(installation.installRoot, running))) return;
    log.info('[NativeUpdater] The version that was ready has been withdrawn', { staged });
    this.#readyVersion = null;
  }

  async #offer(installable: Installable): Promise<UpdateOffer> {
    const { offer } = installable;
    this.#installable = installable;
    this.#flags = offer;
    if (this.#findStaged() === offer.version) {
      this.#enterReady();
    } else if (!this.#isExplicit && hasStartedInstaller(offer.version)) {
      this.#getDelivery().announce(offer.version, offer.reinstallUrl ?? null);
    } else {
      this.#deps.stateService.setAvailableForDownload(offer);
      // An installer asks the user, who therefore has to start it. The page follows the download by its states.
      if (await this.#installsInPlace()) void this.#download();
    }
    return offer;
  }

  /** Returns whether the user has asked to hear of this offer later. */
  #isSilenced({ plan }: Decided): boolean {
    const scope = this.#scope();
    if (!scope) return false;
    return (
      (typeof plan.planRevision === 'string' && isDeferred(scope, plan.planRevision)) ||
      isDedicatedNotifyDeferred(scope.accountId)
    );
  }

  #preserveStagedOrSetIdle(notAvailableVersion: string, explicit: boolean): void {
    const stagedVersion = this.#findStaged();
    if (stagedVersion) {
      this.#readyVersion = stagedVersion;
      this.#deps.log.info(
        '[NativeUpdater] No update decision but staged version pending, preserving Ready',
        { stagedVersion },
      );
      this.#enterReady();
      return;
    }
    this.#installable = undefined;
    this.#flags = {};
    this.#deps.stateService.setIdle({
      explicit,
      ...(notAvailableVersion && { notAvailableVersion }),
    });
  }

  /** Returns false if a new version needs an installer, for example because only administrators can change this one. */
  async #installsInPlace(): Promise<boolean> {
    return (
      resolveUpgradeFlowStrategy().installsInPlace &&
      (await this.#deps.installation.canSilentUpdate())
    );
  }

  /** Never rejects: the state says what went wrong. */
  async #download(): Promise<void> {
    const installable = this.#installable;
    if (!installable) return;
    const { version } = installable.offer;
    const install = async (): Promise<void> => {
      try {
        if (await this.#installsInPlace()) await this.#install(installable);
        else await this.#installWithInstaller(installable);
      } catch (error) {
        this.#markUpgradeFailure(errorMessage(error), version);
      }
    };
    const download = () => this.#downloads.run('download', install);
    await this.#deps.runGuarded(download, Promise.resolve(), false);
  }

  /** Downloads and installs the offered version beside the running one. */
  async #install(installable: Installable): Promise<void> {
    const { stateService, getRunningVersion } = this.#deps;
    const { offer, action } = installable;
    const configuration = this.#orders.describeInstallation(installable);
    if (!configuration) {
      this.#markUpgradeFailure('package_integrity: no usable package was offered', offer.version);
      return;
    }
    const attempt = this.#attempts.create(installable);
    const isDelta = configuration.mode === UpdaterMode.DirectInstallDelta;
    // A full package counts as its own fallback, so that its progress covers the installation, too.
    const download: DownloadProgress = { downloadPhase: isDelta ? 'delta' : 'full_fallback' };
    stateService.setDownloading(offer, buildProgress(download, 0, 0));
    const outcome = await this.#orders.run(
      { ...configuration, ...toAttemptFields(attempt) },
      (report) => this.#showProgress(download, offer, report),
    );
    if (!outcome.isDone) {
      if (attempt) removePendingUpdateAttempt(attempt);
      const { stage } = this.#markUpgradeFailure(outcome.message, offer.version);
      const isRefused = stage === 'install' || stage === 'activation';
      // An installer would fail in the same way.
      if (isRefused && !hindersInstallers.test(outcome.message))
        await this.#runInstallerFallback(installable);
      return;
    }
    if (attempt) markAttemptAwaitingActivation(attempt);
    recordPendingOutcome({ action, fromVersion: getRunningVersion(), toVersion: offer.version });
    this.#readyVersion = offer.version;
    this.#enterReady();
  }

  #showProgress(download: DownloadProgress, offer: UpdateOffer, report: UpdaterReport): void {
    if (report.type === 'fallback') {
      this.#deps.log.warn('[NativeUpdater] Falling back to the full package', report);
      startFullFallback(download);
    }
    if (report.type !== 'progress') return;
    const { transferred, total } = report;
    const installing = report.phase === 'installing';
    if (!installing) download.totalBytes = total;
    const bytesPerSecond = installing ? 0 : updateDownloadSpeed(download, transferred, Date.now());
    const options = { installing, bytesPerSecond };
    this.#deps.stateService.setDownloading(
      offer,
      buildProgress(download, transferred / total, transferred, options),
    );
  }

  /** Starts the installer that the service prescribes, by itself only once for each version. */
  async #handleInstallerRoute(
    decided: Decided,
    version: string,
    explicit: boolean,
  ): Promise<UpdateOffer> {
    const { forceUpgrade: mandatory, reinstallUrl: sentUrl } = decided.decision;
    const reinstallUrl = toTrimmedText(sentUrl) || null;
    const offer = { version, mandatory, reinstallUrl };
    if (version && this.#findStaged() === version) {
      // The user has completed the installation, and only the restart is missing.
      this.#flags = offer;
      this.#enterReady();
      return offer;
    }
    const isSilenced = !mandatory && this.#isSilenced(decided);
    if (explicit || !(isSilenced || hasStartedInstaller(version)))
      await this.#runInstaller(decided, { version, explicit, forced: mandatory, reinstallUrl });
    else this.#getDelivery().announce(version, reinstallUrl);
    return offer;
  }

  /** Updates by way of the installer, because the user asked for a version that cannot be installed in place. */
  async #installWithInstaller({ decided, offer }: Installable): Promise<void> {
    const { version, mandatory: forced = false, reinstallUrl = null } = offer;
    if (!findInstaller(decided.decision)) this.#getDelivery().announce(version, reinstallUrl);
    await this.#runInstaller(decided, { version, explicit: true, forced, reinstallUrl });
  }

  /** Starts the installer after an update in place has failed. Nobody gets one without having asked for the update. */
  async #runInstallerFallback({ decided, offer }: Installable): Promise<boolean> {
    if (!this.#isExplicit || !resolveUpgradeFlowStrategy().fallsBackToInstaller) return false;
    const { version, reinstallUrl = null } = offer;
    return this.#runInstaller(decided, { version, explicit: true, forced: false, reinstallUrl });
  }

  /** Returns false if there is no installer, or if it does not start. */
  async #runInstaller(
    decided: Decided,
    request: Omit<ReinstallRequest, 'installerResource'>,
  ): Promise<boolean> {
    const installerResource = findInstaller(decided.decision);
    if (!installerResource) return false;
    const { version } = request;
    const delivery = this.#getDelivery();
    const hasLaunched = await delivery.runReinstall({ ...request, installerResource });
    // The user has the installer now. A later start finds out whether the installation was completed.
    if (delivery.hasInstaller)
      this.#attempts.create({ action: 'reinstall', offer: { version }, decided });
    if (hasLaunched) clearDedicatedNotifyDeferred();
    return hasLaunched;
  }

  #getDelivery(): InstallerDelivery {
    const { stateService, directory, fetch } = this.#deps;
    this.#delivery ??= resolveUpgradeFlowStrategy().createInstallerDelivery({
      stateService,
      setLastExplicit: (isExplicit) => (this.#isExplicit = isExplicit),
      setLastDecisionFlags: (flags) => (this.#flags = flags),
      clearLastUpgradeInfo: () => (this.#installable = undefined),
      directory: path.join(directory, 'installers'),
      fetch,
      platform: this.#platform,
      launch: this.#deps.launchInstaller,
    });
    return this.#delivery;
  }

  /** Records and reports the failure, and returns its class. */
  #markUpgradeFailure(message: string, toVersion: string): UpdaterFailure {
    const { stateService, log } = this.#deps;
    const failure = classifyUpdaterFailure(message);
    const { code: errorCode, stage } = failure;
    log.warn('[NativeUpdater] Update failed', { toVersion, errorCode, stage, message });
    const action = this.#installable?.action ?? 'upgrade';
    const lastDecided = this.#lastDecided;
    this.#reports.reportFailure(failure, message, { action, toVersion, lastDecided });
    const isSigned = errorCode !== 'package_signature_failed';
    stateService.setError(message, { code: isSigned ? classifyDownloadError(message) : errorCode });
    // An earlier version may still be ready.
    if (!this.#isExplicit && this.#findStaged()) this.#enterReady();
    this.#scheduler.armNextAutoPoll();
    return failure;
  }

  /** Deletes the versions that nobody needs any more. The updater may still be at work on a new one. */
  async #cleanUp(running: string): Promise<void> {
    const { installation, log } = this.#deps;
    try {
      const kept = this.#attempts
        .settle(this.#findStaged())
        .map(({ targetVersion }) => targetVersion);
      await cleanUpVersions(installation.installRoot, [running, ...kept]);
    } catch (error) {
      log.warn('[NativeUpdater] Failed to delete old versions', { error: errorMessage(error) });
    }
  }

  #scope(): UpdateScope | null {
    const { profile, getAuthContext } = this.#deps;
    const { accountId, orgId } = getAuthContext() ?? {};
    if (!accountId) return null;
    // Personal accounts have no organisation, and their entries must not be empty.
    const { id: profileId, updateReleaseLine: releaseLine } = profile;
    return { profileId, releaseLine, orgId: orgId ?? 'personal', accountId };
  }

  /** Returns the version that the next start will run. Without `readyVersion`, only the disk counts. */
  #findStaged(readyVersion = this.#readyVersion): string | null {
    const { installation, getRunningVersion } = this.#deps;
    return resolveStagedVersion({
      installRoot: installation.installRoot,
      runningVersion: getRunningVersion(),
      readyVersion,
      platform: this.#platform,
    });
  }

  #enterReady(): void {
    const version = this.#findStaged();
    if (version) this.#deps.stateService.setReady({ ...this.#flags, version });
  }
}
