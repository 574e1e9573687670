import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage } from '#shared/errors.ts';
import type { AppEdition } from '#shared/profile/app-edition.ts';
import type {
  ModeContext,
  ModePreferencesRequest,
  ModePreferencesResult,
  ModeSwitchFailure,
  ModeSwitchRequest,
  ModeSwitchResult,
} from '#shared/profile/override-payload.ts';
import type { ProfileRuntime } from '#shared/profile/runtime-schema.ts';
import type { AppModeRemoteProfile, OverrideIdentity, RemoteModeClient } from './app-mode-ports.ts';
import { OverridePublisher, type OverridePublisherDeps } from './override-publisher.ts';

export interface ProfileOverrideDeps extends OverridePublisherDeps {
  readStoredAppModeId: (identityScope: string) => string | null;
  /** Throws if the choice cannot be stored. */
  writeStoredAppModeId: (identityScope: string, modeId: string) => void;
  resolveBundledOverride: (edition: AppEdition) => ProfileRuntime | undefined;
  monotonicNow: () => number;
}

interface CalibrationOptions {
  writeCandidate?: boolean;
  /** Drops the result if the checkpoint or the mode has changed meanwhile, or if a task is running. */
  passiveRestore?: { checkpoint: unknown; modeId: string };
}

/** Owns the signed-in account's profile override. This class adds its identity and the choice of the app mode. */
export class ProfileOverrideService extends OverridePublisher {
  readonly #deps: ProfileOverrideDeps;
  readonly #switches = new KeyedMutex();
  /** Increases with every remote operation and sign-out. Only the latest operation's result is used. */
  #remoteOperationSeq = 0;
  #identityEnded = new AbortController();

  constructor(deps: ProfileOverrideDeps) {
    super(deps);
    this.#deps = deps;
  }

  /** Applies the packaged override and the stored mode of the identity, then asks the server for its mode. */
  handleLoggedIn(identity: OverrideIdentity): void {
    const { identityKey, accountId, orgId, edition } = identity;
    this.handleLoggedOut();
    this.identity = { identityKey, accountId, orgId, edition };
    this.#identityEnded = new AbortController();
    this.applyLayers({ bundledOverride: this.#deps.resolveBundledOverride(edition) });
    this.ports.onIdentityStarted(this.identity, this.identityEpoch);
    this.applyRemoteEffectiveMode(this.#deps.readStoredAppModeId(identityKey), false);
    this.publishSnapshot();
    void this.calibrateRemoteMode();
  }

  handleLoggedOut(): void {
    const { profile, log } = this.#deps;
    if (!this.identity && !this.holdsEnvelope) return;
    this.identityEpoch += 1;
    this.#remoteOperationSeq += 1;
    this.identity = undefined;
    this.modeContext = null;
    this.remoteIndustrySelection = undefined;
    this.#identityEnded.abort();
    this.ports.invalidateOrgPolicyCheckpoint();
    this.applyLayers({});
    if (profile.appModeId !== profile.defaultModeId)
      profile.selectRuntimeMode(profile.defaultModeId);
    this.publishSnapshot();
    log.info('Account override reset to baseline after logout');
  }

  /** Switches the mode at the user's request. Requests are decided one after another. */
  switchAppMode(request: ModeSwitchRequest): Promise<ModeSwitchResult> {
    return this.#switches.run('', () => this.#commitAppModeSwitch(request));
  }

  /** Stores the account's profile preferences. The app mode never changes this way. */
  async updateModePreferences(request: ModePreferencesRequest): Promise<ModePreferencesResult> {
    const remote = this.#remote();
    if (!remote) return { ok: false, reason: 'not-selectable' };
    const isLatest = this.#beginRemoteOperation();
    const { mode: _mode, ...preferences } = request.preferences;
    const result = await this.#ask(() => remote.patch(preferences), 'update app mode preferences');
    if (!result) return { ok: false, reason: 'persist-failed' };
    if (isLatest()) {
      this.#recordRemoteResult(result);
      this.publishSnapshot();
    }
    return { ok: true };
  }

  async refreshModeContext(): Promise<ModeContext | null> {
    await this.calibrateRemoteMode();
    return this.modeContext;
  }

  /** Adopts the mode that the server holds for the account. A failure changes nothing. */
  async calibrateRemoteMode({
    writeCandidate = true,
    passiveRestore,
  }: CalibrationOptions = {}): Promise<void> {
    const { profile, monotonicNow, log } = this.#deps;
    const remote = this.#remote();
    if (!remote) return;
    const isLatest = this.#beginRemoteOperation();
    const startedAt = monotonicNow();
    const result = await this.#ask(remote.fetch, 'calibrate app mode from server');
    if (!result || !isLatest() || (passiveRestore && !this.#mayRestore(passiveRestore))) return;
    this.#recordRemoteResult(result, startedAt);
    this.applyRemoteEffectiveMode(result.effectiveModeId, writeCandidate);
    this.publishSnapshot();
    const data = { appModeId: profile.appModeId, remoteModeId: result.effectiveModeId };
    log.info('App mode calibrated from server', data);
  }

  /** Activates a mode that the server or a selection names, if the identity may use it. The caller publishes. */
  applyRemoteEffectiveMode(remoteModeId: string | null, writeCandidate = true): void {
    const { profile, log } = this.#deps;
    if (!remoteModeId || remoteModeId === profile.appModeId) return;
    const prepared = this.#prepareMode(remoteModeId);
    if (!prepared) {
      log.warn('Server app mode is not in the mode directory', { remoteModeId });
    } else if (this.isSelectableModeId(remoteModeId)) {
      prepared.commit();
      if (writeCandidate) this.#writeLocalModeCandidate(remoteModeId);
    } else {
      log.info('Server app mode is not admitted for the current identity', { remoteModeId });
    }
  }

  /** Returns to the user's mode after a policy has opened it again. Returns true if the caller must publish. */
  restorePreferredModeAfterReopen(
    previousIds: readonly string[],
    currentIds: readonly string[],
    checkpoint: unknown,
  ): boolean {
    const { profile, readStoredAppModeId, log } = this.#deps;
    const { appModeId, defaultModeId } = profile;
    const hasReopened = currentIds.some((id) => id !== defaultModeId && !previousIds.includes(id));
    if (!this.identity || !hasReopened || appModeId !== defaultModeId) return false;
    const runningTasks = this.ports.countAppModeRunningTasks();
    if (runningTasks > 0) {
      log.info('Skip app mode restore while tasks are running', { appModeId, runningTasks });
      return false;
    }
    if (this.#remote()) {
      const passiveRestore = { checkpoint, modeId: appModeId };
      void this.calibrateRemoteMode({ writeCandidate: false, passiveRestore });
      return false;
    }
    this.applyRemoteEffectiveMode(readStoredAppModeId(this.identity.identityKey), false);
    if (profile.appModeId === appModeId) return false;
    const data = { appModeId: profile.appModeId };
    log.info('App mode restored from local candidate after policy reopened', data);
    return true;
  }

  /** Follows the selection of an industry edition. One that the server defines runs in the default mode. */
  publishIndustrySelection(code?: string): void {
    const { profile, monotonicNow } = this.#deps;
    if (code) {
      this.#remoteOperationSeq += 1;
      this.remoteIndustrySelection = { code, observedAt: monotonicNow() };
      this.applyRemoteEffectiveMode(this.#isBuiltIn(code) ? code : profile.defaultModeId);
    }
    this.industrySelectionRevision += 1;
    this.publishSnapshot('user-switch');
  }

  publishIndustryEditionCatalog({ forcePublish = false } = {}): void {
    if (!this.industryEditions) return;
    if (this.#hasActiveConfigurableIndustry()) {
      this.applyRemoteEffectiveMode(this.#deps.profile.defaultModeId, false);
    }
    if (forcePublish) this.publishSnapshot();
    else this.publishSnapshotIfChanged();
  }

  /** Returns a signal that aborts when the identity ends, or undefined while industry editions are not active. */
  getIndustryEditionActivation(): AbortSignal | undefined {
    return this.industryEditions && this.#identityEnded.signal;
  }

  #commitAppModeSwitch({ targetId, expectedRevision }: ModeSwitchRequest) {
    if (!this.modeSelectable) return this.#refuse('not-selectable');
    if (expectedRevision !== this.snapshotRevision) return this.#refuse('stale-revision');
    if (!this.#prepareMode(targetId)) return this.#refuse('unknown-mode');
    if (!this.isSelectableModeId(targetId)) return this.#refuse('not-selectable');
    const remote = this.#remote();
    if (remote) return this.#switchAppModeRemotely(remote, targetId);
    // Only the server may move away from the default mode that such an edition pins.
    if (this.#hasActiveConfigurableIndustry()) return this.#refuse('not-selectable');
    return this.#switchAppModeLocally(targetId);
  }

  /** Stores the choice before it applies, so that a failed write leaves the old mode in place. */
  #switchAppModeLocally(targetId: string): ModeSwitchResult {
    const prepared = this.#prepareMode(targetId);
    if (!prepared) return this.#refuse('unknown-mode');
    if (!this.#writeLocalModeCandidate(prepared.modeId)) return this.#refuse('persist-failed');
    prepared.commit();
    return this.#announceSwitch();
  }

  async #switchAppModeRemotely(
    remote: RemoteModeClient,
    targetId: string,
  ): Promise<ModeSwitchResult> {
    const isLatest = this.#beginRemoteOperation();
    const result = await this.#ask(
      () => remote.patch({ mode: { preferred: targetId } }),
      'switch app mode',
    );
    if (!result) return this.#refuse('persist-failed');
    if (!isLatest()) return this.#refuse('stale-revision');
    this.#recordRemoteResult(result);
    this.applyRemoteEffectiveMode(result.effectiveModeId);
    if (this.#deps.profile.appModeId === targetId) return this.#announceSwitch();
    this.publishSnapshot();
    return this.#refuse('not-selectable');
  }

  #announceSwitch(): ModeSwitchResult {
    const { appModeId } = this.#deps.profile;
    this.publishSnapshot('user-switch');
    this.#deps.log.info('App mode switched', { appModeId });
    return { ok: true, snapshotRevision: this.snapshotRevision, appModeId };
  }

  #refuse(reason: ModeSwitchFailure): ModeSwitchResult {
    return { ok: false, reason, currentRevision: this.snapshotRevision };
  }

  #prepareMode(modeId: string) {
    return this.#deps.profile.prepareRuntimeMode(modeId, this.appProfileOverride());
  }

  #writeLocalModeCandidate(modeId: string): boolean {
    if (!this.identity) return false;
    try {
      this.#deps.writeStoredAppModeId(this.identity.identityKey, modeId);
      return true;
    } catch (error) {
      this.#deps.log.error('Failed to persist app mode preference', { error: errorMessage(error) });
      return false;
    }
  }

  #remote(): RemoteModeClient | undefined {
    return this.identity && this.ports.remote(this.identity);
  }

  /** Returns a check that holds until a newer operation begins or the account signs out. */
  #beginRemoteOperation(): () => boolean {
    const sequence = ++this.#remoteOperationSeq;
    return () => sequence === this.#remoteOperationSeq;
  }

  async #ask(request: () => Promise<AppModeRemoteProfile>, action: string) {
    try {
      return await request();
    } catch (error) {
      this.#deps.log.warn(`Failed to ${action}`, { error: errorMessage(error) });
      return undefined;
    }
  }

  #recordRemoteResult(
    { context, effectiveModeId }: AppModeRemoteProfile,
    observedAt = this.#deps.monotonicNow(),
  ): void {
    this.modeContext = context;
    this.remoteIndustrySelection = effectiveModeId
      ? { code: effectiveModeId, observedAt }
      : undefined;
  }

  #mayRestore({ checkpoint, modeId }: NonNullable<CalibrationOptions['passiveRestore']>): boolean {
    return (
      this.ports.currentOrgPolicyCheckpoint() === checkpoint &&
      this.#deps.profile.appModeId === modeId &&
      this.ports.countAppModeRunningTasks() === 0
    );
  }

  #isBuiltIn(code: string): boolean {
    const isKnown = this.#deps.profile.runtimeModes.some(({ id }) => id === code);
    return this.ports.isBuiltInIndustryEdition(code, isKnown);
  }

  #hasActiveConfigurableIndustry(): boolean {
    const code = this.industryEditions?.industryEditionSelection.selectedIndustryCode;
    return Boolean(code && !this.#isBuiltIn(code));
  }
}
