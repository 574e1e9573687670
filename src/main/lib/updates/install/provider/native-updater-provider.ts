import { mkdirSync } from 'node:fs';
import path from 'node:path';
import type { CommittedAuthContextSnapshot } from '#main/auth/signed-in-account.ts';
import type { Listen } from '#platform/shell/api.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AppProfileFacade } from '#shared/profile/app-profile.ts';
import { isValidUpgradeVersion } from '#shared/profile/release-version.ts';
import { toTrimmedText } from '#shared/json.ts';
import {
  type DownloadResource,
  UpgradeAction,
  UpgradeResourceType,
} from '#shared/updates/update-query.ts';
import type { UpdateOffer } from '#shared/updates/update-state.ts';
import {
  type UpdaterConfiguration,
  UpdaterMode,
  type UpdaterReport,
} from '#shared/updates/updater-program.ts';
import {
  listDownloadResources,
  pickDownloadResources,
  type UpdateDecision,
} from '../../state/check/update-decision.ts';
import {
  computePeakDelaySecs,
  type UpdateCheckResult,
  type UpdateChecks,
} from '../../state/check/update-checks.ts';
import type { InstallationInfo } from '../../state/install-info.ts';
import {
  buildProgress,
  classifyDownloadError,
  classifyUpdaterFailure,
  type DownloadProgress,
  startFullFallback,
  updateDownloadSpeed,
} from '../../state/update-progress.ts';
import type { UpdateProvider } from '../../state/update-provider.ts';
import type { AppUpdateStateService } from '../../state/update-state-service.ts';
import type { InstallerDelivery } from '../installers/installer-delivery.ts';
import { resolveUpgradeFlowStrategy } from '../installers/flow-strategy.ts';
import {
  clearDedicatedNotifyDeferred,
  isDedicatedNotifyDeferred,
} from '../installers/notify-deferral.ts';
import { spawnMacSupervisor } from '../mac-supervisor.ts';
import {
  createPendingUpdateAttempt,
  isDeferred,
  markAttemptAwaitingActivation,
  markDeferred,
  type PendingUpdateAttempt,
  readAndResolveOutcome,
  readPendingUpdateAttempts,
  readReinstallReceipt,
  readUpdateCompletionMarker,
  recordPendingOutcome,
  recordUpgradeFailure,
  removePendingUpdateAttempt,
  type UpdateScope,
  writeReinstallReceipt,
} from '../records/update-records.ts';
import { resolveStagedVersion } from '../staged-version.ts';
import { cleanUpVersions } from '../version-retention.ts';
import { runUpdater } from './updater-session.ts';

type InstallAction = 'upgrade' | 'rollback' | 'reinstall';
type Decided = Extract<UpdateCheckResult, { kind: 'decision' }>;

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
  track: (event: { event_type: string } & Record<string, unknown>) => void;
  log: CategoryLogger;
  platform?: string;
}

/** An offer that can be installed in place. */
interface Installable {
  action: InstallAction;
  offer: UpdateOffer;
  resources: unknown;
  decided: Decided;
}

const hourMs = 3_600_000;
const defaultTiming = { interval: 4 * hourMs, min: 5 * 60_000, max: 7 * 24 * hourMs };
/** The start of the application has to be over. */
const firstCheckDelayMs = 60_000;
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
  #intervalMs: number | undefined;
  #timer: NodeJS.Timeout | undefined;
  #delivery: InstallerDelivery | undefined;
  #lastCheckResult = 'none';

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#platform = deps.platform ?? process.platform;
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
    setTimeout(() => void this.#cleanUp(running), cleanUpDelayMs).unref();
    this.#publishDiagnostics('none');
    if (this.#findStaged()) this.#enterReady();
    this.#arm(firstCheckDelayMs);
    // Nobody can ask the service before.
    onSignedIn(() => this.#arm(this.#loginDelayMs()));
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
    const installable = this.#installable;
    if (!installable) return;
    const download = () => this.#downloads.run('download', () => this.#install(installable));
    await this.#deps.runGuarded(download, Promise.resolve(), false);
  }

  /** Activates the version that is ready, and restarts unless the user keeps the application open. */
  async installUpdate(): Promise<void> {
    const { restart, runGuarded, onRestartCommitted, stateService } = this.#deps;
    if (!this.hasInstallableArtifact()) await this.downloadUpdate();
    const version = this.#findStaged();
    if (!version || this.#isRestarting) return;
    const activate = async (): Promise<void> => {
      const configuration = this.#configure(UpdaterMode.DirectInstallFinalize, version);
      const outcome = await this.#run(configuration, () => {});
      if (!outcome.isDone) {
        this.#fail(outcome.message, version);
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

  canActivateWithoutElevation(): Promise<boolean> {
    return this.#deps.installation.canSilentUpdate();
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
    if (this.#findStaged()) this.#enterReady();
  }

  async revealInstallerPackage(): Promise<void> {
    await this.#delivery?.reveal();
  }

  /** On macOS, activates the staged version once the application has quit. Returns whether that was arranged. */
  spawnQuitFinalize(): boolean {
    const { isPackaged, installation, logsDirectory, log, onRestartCommitted } = this.#deps;
    if (this.#platform !== 'darwin' || !isPackaged) return false;
    if (this.#downloads.isRunning('download')) {
      log.info('[NativeUpdater] Skip quit-finalize: an updater session is running');
      return false;
    }
    const stagedVersion = this.#findStaged();
    if (!stagedVersion) return false;
    const updaterBinaryPath = installation.resolveHelperBinaryPath();
    if (!updaterBinaryPath) {
      log.warn('[NativeUpdater] Skip quit-finalize: Updater binary not found');
      return false;
    }
    log.info('[NativeUpdater] Spawning quit-finalize supervisor for staged update', {
      stagedVersion,
    });
    const configuration = this.#configure(
      UpdaterMode.DirectInstallFinalizeStagedOnly,
      stagedVersion,
    );
    const action = {
      kind: 'finalize',
      updaterBinaryPath,
      configJson: JSON.stringify(configuration),
    } as const;
    const { platform } = this.#deps;
    const hasStarted = spawnMacSupervisor(action, 'nuvikwork-finalize', {
      isPackaged,
      logsDirectory,
      log,
      platform,
    });
    if (hasStarted) onRestartCommitted();
    return hasStarted;
  }

  async #check(explicit: boolean): Promise<UpdateOffer | null> {
    const { stateService, checks } = this.#deps;
    stateService.setCheckingForUpdates();
    const scope = this.#scope();
    const result = await checks.check((scope && readReinstallReceipt(scope)) ?? undefined);
    this.#publishDiagnostics(result.kind === 'decision' ? result.decision.action : result.code);
    if (result.kind !== 'decision') {
      const failure = { code: result.code, explicit };
      if (result.kind === 'unavailable') stateService.setCheckUnavailable(failure);
      else stateService.setCheckRejected(failure);
      // What has been downloaded can still be installed.
      if (this.#findStaged()) this.#enterReady();
      this.#armNextAutoPoll();
      return null;
    }
    this.#lastDecided = result;
    this.#intervalMs = this.#limitInterval(result.decision.nextReqIntervalMs);
    this.#armNextAutoPoll();
    return this.#follow(result, explicit);
  }

  async #follow(decided: Decided, explicit: boolean): Promise<UpdateOffer | null> {
    const { stateService } = this.#deps;
    const { decision } = decided;
    const offered = toTrimmedText(decision.upgradeInfo?.version);
    if (decision.action === UpgradeAction.Reinstall) {
      await this.#handleInstallerRoute(decided, offered, explicit);
      return null;
    }
    const isDue = explicit || decision.forceUpgrade || !this.#isSilenced(decided);
    const installable = isDue ? toInstallable(decided) : undefined;
    if (!installable) {
      this.#preserveStagedOrSetIdle(offered, explicit);
      return null;
    }
    const { offer } = installable;
    this.#installable = installable;
    this.#flags = offer;
    if (this.#findStaged() === offer.version) {
      this.#enterReady();
      return offer;
    }
    stateService.setAvailableForDownload(offer);
    // The page follows the download by its states.
    void this.downloadUpdate();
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

  /** Downloads and installs the offered version beside the running one. */
  async #install(installable: Installable): Promise<void> {
    const { stateService, getRunningVersion } = this.#deps;
    const { offer, action } = installable;
    const configuration = this.#buildDirectInstallConfig(installable);
    if (!configuration) {
      this.#fail('package_integrity: no usable package was offered', offer.version);
      return;
    }
    const attempt = this.#createAttempt(installable);
    const isDelta = configuration.mode === UpdaterMode.DirectInstallDelta;
    // A full package counts as its own fallback, so that its progress covers the installation, too.
    const download: DownloadProgress = { downloadPhase: isDelta ? 'delta' : 'full_fallback' };
    stateService.setDownloading(offer, buildProgress(download, 0, 0));
    const outcome = await this.#run({ ...configuration, ...toAttemptFields(attempt) }, (report) =>
      this.#showProgress(download, offer, report),
    );
    if (!outcome.isDone) {
      if (attempt) removePendingUpdateAttempt(attempt);
      this.#fail(outcome.message, offer.version);
      return;
    }
    if (attempt) markAttemptAwaitingActivation(attempt);
    recordPendingOutcome({ action, fromVersion: getRunningVersion(), toVersion: offer.version });
    this.#readyVersion = offer.version;
    this.#enterReady();
  }

  #buildDirectInstallConfig({
    offer,
    resources,
    action,
  }: Installable): UpdaterConfiguration | undefined {
    const running = this.#deps.getRunningVersion();
    const picked = pickDownloadResources(resources, running);
    if (!picked) {
      this.#deps.log.warn(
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

  #configure(mode: UpdaterConfiguration['mode'], version: string): UpdaterConfiguration {
    const { getRunningVersion, isOverseas, installation, profile } = this.#deps;
    return {
      current_version: getRunningVersion(),
      is_overseas: isOverseas,
      install_root: installation.installRoot,
      mode,
      direct_install_version: version,
      release_line: profile.updateReleaseLine,
    };
  }

  #run(configuration: UpdaterConfiguration, onReport: (report: UpdaterReport) => void) {
    const program = this.#deps.installation.resolveHelperBinaryPath();
    if (!program) {
      return Promise.resolve({ isDone: false, message: 'The updater is missing' } as const);
    }
    const { logsDirectory } = this.#deps;
    return runUpdater(program, configuration, { onReport, logsDirectory });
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

  async #handleInstallerRoute(decided: Decided, version: string, explicit: boolean): Promise<void> {
    const { decision } = decided;
    const reinstallUrl = toTrimmedText(decision.reinstallUrl) || null;
    const installerResource = findInstaller(decision);
    if (!installerResource) {
      this.#deps.stateService.setReinstallRequired(reinstallUrl);
      return;
    }
    const hasLaunched = await this.#getDelivery().runReinstall({
      installerResource,
      version,
      explicit,
      forced: decision.forceUpgrade,
      reinstallUrl,
    });
    if (!hasLaunched) return;
    // The next start finds out whether the user has completed the installation.
    this.#createAttempt({ action: 'reinstall', offer: { version }, resources: [], decided });
    clearDedicatedNotifyDeferred();
  }

  #getDelivery(): InstallerDelivery {
    const { stateService, directory, fetch } = this.#deps;
    this.#delivery ??= resolveUpgradeFlowStrategy().createInstallerDelivery({
      stateService,
      setLastExplicit() {},
      setLastDecisionFlags: (flags) => (this.#flags = flags),
      clearLastUpgradeInfo: () => (this.#installable = undefined),
      directory: path.join(directory, 'installers'),
      fetch,
      platform: this.#platform,
    });
    return this.#delivery;
  }

  #fail(message: string, toVersion: string): void {
    const { getRunningVersion, stateService, track, log } = this.#deps;
    const { code: errorCode, stage } = classifyUpdaterFailure(message);
    const action = this.#installable?.action ?? 'upgrade';
    const fromVersion = getRunningVersion();
    log.warn('[NativeUpdater] Update failed', { toVersion, errorCode, stage, message });
    recordUpgradeFailure({ action, fromVersion, toVersion, stage, errorCode });
    track({
      event_type: 'upgrade_flow_failure',
      ...this.#telemetryContext(),
      action,
      stage,
      validation_stage: stage,
      result: 'failure',
      from_version: fromVersion,
      to_version: toVersion,
      error_code: errorCode,
      ...(stage === 'download' && { download_error: classifyDownloadError(message) }),
    });
    stateService.setError(new Error(message));
    this.#armNextAutoPoll();
  }

  #telemetryContext() {
    const { profile, getAuthContext } = this.#deps;
    const { edition, authRealm } = getAuthContext() ?? {};
    return {
      source_id: this.#lastDecided?.sourceId ?? profile.updateDecisionSourceId,
      release_line: profile.updateReleaseLine,
      profile_id: profile.isReady ? profile.id : 'default',
      edition_tier: edition?.tier ?? 'unknown',
      edition_deployment: edition?.deployment ?? profile.deployment,
      auth_realm: authRealm ?? 'unknown',
      plan_revision: this.#lastDecided?.plan.planRevision,
    };
  }

  #publishDiagnostics(lastCheckResult: string): void {
    this.#lastCheckResult = lastCheckResult;
    const { profile, stateService } = this.#deps;
    const pending = readPendingUpdateAttempts().find(
      ({ profileId, releaseLine }) =>
        profile.isReady && profileId === profile.id && releaseLine === profile.updateReleaseLine,
    );
    stateService.setDiagnostics({
      decisionSourceId: profile.updateDecisionSourceId,
      releaseLine: profile.updateReleaseLine,
      flowStrategyId: resolveUpgradeFlowStrategy().id,
      autoCheckSchedulerId: 'default',
      profileId: profile.isReady ? profile.id : 'default',
      lastCheckResult: this.#lastCheckResult,
      planRevision: this.#lastDecided?.plan.planRevision,
      ...(pending && {
        pendingAttempt: {
          attemptId: pending.attemptId,
          action: pending.action,
          phase: pending.phase,
          targetVersion: pending.targetVersion,
          createdAt: pending.createdAt,
        },
      }),
      validationAlgorithms: ['size', 'sha512', 'md5', 'manifest', 'platform_signature'],
    });
  }

  #createAttempt({ action, offer, decided }: Installable): PendingUpdateAttempt | null {
    const scope = this.#scope();
    const { directory, getRunningVersion } = this.#deps;
    mkdirSync(directory, { recursive: true, mode: 0o700 });
    return (
      scope &&
      createPendingUpdateAttempt(
        {
          ...scope,
          sourceId: decided.sourceId,
          planRevision: toTrimmedText(decided.plan.planRevision) || undefined,
          action,
          fromVersion: getRunningVersion(),
          targetVersion: offer.version,
        },
        path.join(directory, 'attempt-'),
      )
    );
  }

  /** Deletes the versions that nobody needs any more. The updater may still be at work on a new one. */
  async #cleanUp(running: string): Promise<void> {
    const { installation, log } = this.#deps;
    try {
      const kept = this.#settleAttempts(running).map(({ targetVersion }) => targetVersion);
      await cleanUpVersions(installation.installRoot, [running, ...kept]);
    } catch (error) {
      log.warn('[NativeUpdater] Failed to delete old versions', { error: errorMessage(error) });
    }
  }

  /** Forgets the attempts with a known result, and returns the others, whose updater may still be at work. */
  #settleAttempts(running: string): PendingUpdateAttempt[] {
    return readPendingUpdateAttempts().filter((attempt) => {
      const marker = readUpdateCompletionMarker(attempt.completionMarkerPath);
      const isAnswered = marker?.attemptId === attempt.attemptId;
      if (!isAnswered && attempt.targetVersion !== running) return true;
      if (
        attempt.action === 'reinstall' &&
        attempt.planRevision &&
        attempt.targetVersion === running
      )
        writeReinstallReceipt(attempt, attempt.planRevision);
      removePendingUpdateAttempt(attempt);
      return false;
    });
  }

  #scope(): UpdateScope | null {
    const { profile, getAuthContext } = this.#deps;
    const { accountId, orgId } = getAuthContext() ?? {};
    if (!accountId) return null;
    // Personal accounts have no organisation, and their entries must not be empty.
    const { id: profileId, updateReleaseLine: releaseLine } = profile;
    return { profileId, releaseLine, orgId: orgId ?? 'personal', accountId };
  }

  #findStaged(): string | null {
    const { installation, getRunningVersion } = this.#deps;
    return resolveStagedVersion({
      installRoot: installation.installRoot,
      runningVersion: getRunningVersion(),
      readyVersion: this.#readyVersion,
      platform: this.#platform,
    });
  }

  #enterReady(): void {
    const version = this.#findStaged();
    if (version) this.#deps.stateService.setReady({ ...this.#flags, version });
  }

  #armNextAutoPoll(): void {
    const intervalMs = this.#intervalMs ?? this.#limitInterval(undefined);
    this.#deps.log.info('[NativeUpdater] Arm next auto poll', { intervalMs });
    this.#arm(intervalMs);
  }

  /** Schedules the next automatic check, later in the peak hours. */
  #arm(delayMs: number): void {
    const { profile, isPackaged, isAutoUpdateEnabled } = this.#deps;
    clearTimeout(this.#timer);
    if (!isPackaged) return;
    const policy = profile.policy.upgradeAutoCheck() ?? {};
    const random = (limit: number) => Math.floor(Math.random() * limit);
    const due = new Date(Date.now() + delayMs);
    const peakDelayMs = computePeakDelaySecs(policy, due, random) * 1000;
    this.#timer = setTimeout(() => {
      // The user may have changed the setting meanwhile, and can change it again.
      if (isAutoUpdateEnabled()) void this.checkForUpdates({ explicit: false });
      else this.#armNextAutoPoll();
    }, delayMs + peakDelayMs).unref();
  }

  #loginDelayMs(): number {
    const seconds = this.#deps.profile.policy.upgradeAutoCheck()?.loginInitialDelaySecs;
    return seconds === undefined ? firstCheckDelayMs : seconds * 1000;
  }

  #limitInterval(sent: unknown): number {
    const { defaultIntervalSecs, minIntervalSecs, maxIntervalSecs } =
      this.#deps.profile.policy.upgradeAutoCheck() ?? {};
    const toMs = (seconds: number | undefined, otherwise: number) =>
      seconds === undefined ? otherwise : seconds * 1000;
    const wanted =
      typeof sent === 'number' ? sent : toMs(defaultIntervalSecs, defaultTiming.interval);
    const min = toMs(minIntervalSecs, defaultTiming.min);
    return Math.max(min, Math.min(wanted, toMs(maxIntervalSecs, defaultTiming.max)));
  }
}

/** Returns undefined if the decision names nothing that can be installed in place. */
function toInstallable(decided: Decided): Installable | undefined {
  const { decision } = decided;
  const { upgradeInfo, forceUpgrade, silent, showTips, forceRollback } = decision;
  const isRollback = decision.action === UpgradeAction.Rollback;
  if (!isRollback && decision.action !== UpgradeAction.Upgrade) return undefined;
  const version = isRollback
    ? (decision.rollBackInstallVersion ?? upgradeInfo?.version)
    : upgradeInfo?.version;
  if (!isValidUpgradeVersion(version)) return undefined;
  const resources = isRollback
    ? (decision.rollBackInstallResources ?? upgradeInfo?.resources)
    : upgradeInfo?.resources;
  const mandatory = isRollback ? (forceRollback ?? false) : forceUpgrade;
  const offer = {
    version,
    silent,
    showTips,
    mandatory,
    forcedKind: mandatory ? decision.action : null,
    reinstallUrl: null,
  };
  return { action: isRollback ? 'rollback' : 'upgrade', offer, resources, decided };
}

function findInstaller({ upgradeInfo }: UpdateDecision): DownloadResource | undefined {
  return listDownloadResources(upgradeInfo?.resources).find(
    ({ resourceType }) => resourceType === UpgradeResourceType.Reinstall,
  );
}

function toAttemptFields(attempt: PendingUpdateAttempt | null): Partial<UpdaterConfiguration> {
  return attempt
    ? { attempt_id: attempt.attemptId, completion_marker_path: attempt.completionMarkerPath }
    : {};
}
