import {
  assertLocalIdentityScope,
  getChatIdentityScope,
  requireChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { loadDovriDotEnv } from '#main/lib/config/device-environment/device-environment.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { PermissionMode, PermissionModeState } from '#shared/chat-session/permission-mode.ts';
import { CodedError } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import {
  getSecurityPolicyMode,
  type SecurityPolicyDocument,
  type SecurityPolicyMode,
} from '#shared/profile/security-policy.ts';
import { createAutoPassAllSwitch } from './auto-pass-all.ts';
import { PermissionPreference, type PreferredPermissionMode } from './permission-preference.ts';
import { permissionSandbox, type PermissionSandbox, waitForSandbox } from './permission-sandbox.ts';

/** "transient" means that an unavailable model may be back soon. */
interface ReviewModelAnswer {
  available: boolean;
  transient: boolean;
}

interface Deps {
  preference: Pick<
    PermissionPreference,
    'getPermissionModePreference' | 'setPermissionModePreference'
  >;
  securityPolicy: () => Readonly<Record<SecurityPolicyMode, SecurityPolicyDocument>>;
  /** Returns a number that grows with each change of the profile. */
  getProfileGeneration: () => number;
  sandbox: PermissionSandbox;
  /** Resolves once the sandbox has started, or to false if it does not. */
  waitForSandbox: () => Promise<boolean>;
  /** Checks whether a model is available to review calls in place of the user. */
  findReviewModel: () => Promise<ReviewModelAnswer>;
  isDeprecatedAutoPassAllEnabled?: () => boolean;
  platform: NodeJS.Platform;
  log: CategoryLogger;
}

const noReviewModel: ReviewModelAnswer = { available: false, transient: false };
const autoReviewPlatforms: readonly NodeJS.Platform[] = ['darwin', 'win32', 'linux'];
const reviewUnavailable = 'Auto Mode requires an enabled and available sandbox and review model.';

/** Holds the permission mode, which decides how guarded actions are authorised in every conversation. */
export class PermissionModeService {
  readonly #deps: Deps;
  readonly #stateChanged = new Emitter<PermissionModeState>();
  readonly #availabilityChanged = new Emitter();
  readonly onStateChanged = this.#stateChanged.on;
  /** Fires after each committed mode, once the state listeners have been told. */
  readonly onAvailabilityChanged = this.#availabilityChanged.on;
  /** The last availability result, and the context in which it is valid. */
  #autoReview: { context: string; available: boolean } | undefined;
  #revision = 0;
  /** The number of the user's latest choice. */
  #choice = 0;
  #findReviewModel: Deps['findReviewModel'];

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#findReviewModel = deps.findReviewModel;
  }

  /** Replaces the check for a review model until disposed. */
  useReviewModelFinder(find: Deps['findReviewModel']): Dispose {
    this.#findReviewModel = find;
    return () => {
      this.#findReviewModel = this.#deps.findReviewModel;
    };
  }

  /** Returns a counter that grows with every attempt to change the mode. */
  getRevision(): number {
    return this.#revision;
  }

  /** Returns the mode in force. An unusable preference stays stored and applies again once it is usable. */
  getState(): PermissionModeState {
    const { securityPolicy, sandbox } = this.#deps;
    const documents = securityPolicy();
    const disabledModes = (['auto_review', 'full_access'] as const).filter(
      (mode) => !documents[mode].enabled,
    );
    const unavailableModes: PermissionMode[] = [];
    if (!sandbox.isRestrictedAccessAvailable()) unavailableModes.push('restricted_access');
    if (!sandbox.isAutoReviewSandboxEnabled() || this.#cachedAutoReviewAvailability() === false) {
      unavailableModes.push('auto_review');
    }
    const { mode: preferred, source } = this.#readPreference();
    const isInForce =
      !unavailableModes.includes(preferred) && this.isModeAllowedByPolicy(preferred);
    return {
      mode: isInForce ? preferred : this.#findFallback(preferred),
      source,
      unavailableModes,
      ...(disabledModes.length > 0 ? { disabledModes } : {}),
      ...(isInForce ? {} : { fallbackFrom: preferred }),
    };
  }

  /**
   * Returns the state after moving the preference off an unusable mode, or on to restricted access once that is
   * available.
   */
  getAvailableState(): PermissionModeState {
    const { preference, sandbox } = this.#deps;
    const { mode } = preference.getPermissionModePreference();
    const isRestrictable = sandbox.isRestrictedAccessAvailable();
    if (mode === 'request_approval' && isRestrictable) return this.#correct('restricted_access');
    const isLost =
      (mode === 'restricted_access' && !isRestrictable) ||
      (mode === 'auto_review' && !sandbox.isAutoReviewSandboxEnabled());
    return isLost ? this.#correct('request_approval') : this.getState();
  }

  /** Returns the available state after looking again for a review model that was missing. */
  async refreshAvailableState(): Promise<PermissionModeState> {
    const { mode } = this.#deps.preference.getPermissionModePreference();
    const needsSandbox = mode === 'restricted_access' || mode === 'auto_review';
    // Until it has started, the user's mode only seems to be lost.
    if (needsSandbox && !(await this.#deps.waitForSandbox())) return this.getState();
    if (this.#cachedAutoReviewAvailability() === false) await this.getAutoReviewAvailability();
    return this.getAvailableState();
  }

  /** Checks for a review model. Resets an "auto_review" preference if the model is permanently unavailable. */
  async getAutoReviewAvailability(): Promise<{ available: boolean }> {
    const scope = requireChatIdentityScope();
    const context = this.#getAvailabilityContext();
    const { sandbox, preference } = this.#deps;
    const findReviewModel = this.#findReviewModel;
    const isPossible = (): boolean =>
      this.isModeAllowedByPolicy('auto_review') && sandbox.isAutoReviewSandboxEnabled();
    const model = isPossible() ? await findReviewModel().catch(() => noReviewModel) : noReviewModel;
    assertLocalIdentityScope(scope);
    if (context !== this.#getAvailabilityContext()) {
      return { available: this.#cachedAutoReviewAvailability() === true };
    }
    const available = model.available && isPossible();
    this.#autoReview = { context, available };
    const isChosen = preference.getPermissionModePreference().mode === 'auto_review';
    if (isChosen && !available && !model.transient) this.#correct('request_approval');
    else this.#stateChanged.emit(this.getState());
    return { available };
  }

  /** Applies the user's choice, starting with the next tool call, unless the user makes another one meanwhile. */
  async setMode(mode: PermissionMode): Promise<PermissionModeState> {
    this.#revision += 1;
    const context = this.#getAvailabilityContext();
    this.assertModeAllowedByPolicy(mode);
    const choice = ++this.#choice;
    if (mode === 'auto_review') {
      const { available } = await this.getAutoReviewAvailability();
      if (!available || context !== this.#getAvailabilityContext()) {
        throw unavailable(mode, reviewUnavailable);
      }
      if (choice !== this.#choice) return this.getState();
    }
    return this.commitMode(mode);
  }

  commitMode(
    mode: PermissionMode,
    source: PreferredPermissionMode['source'] = 'user',
  ): PermissionModeState {
    const { preference, sandbox, platform, log } = this.#deps;
    this.assertModeAllowedByPolicy(mode);
    this.#assertPossible(mode);
    this.#revision += 1;
    const { mode: previousMode, source: previousSource, fallbackFrom } = this.getState();
    preference.setPermissionModePreference({ mode, source });
    // Grants from automatic review remain while an unavailable review model suspends that mode.
    const wasAutoReview = previousMode === 'auto_review' || fallbackFrom === 'auto_review';
    if (platform === 'linux' && wasAutoReview && mode !== 'auto_review')
      sandbox.clearLinuxExecutionGrants();
    const state = this.getState();
    const fields = { previousMode, previousSource, mode: state.mode, source: state.source };
    log.info('Global permission mode changed', fields);
    this.#stateChanged.emit(state);
    this.#availabilityChanged.emit();
    return state;
  }

  isModeAllowedByPolicy(mode: PermissionMode): boolean {
    const policyMode = getSecurityPolicyMode(mode);
    return policyMode === 'request_approval' || this.#deps.securityPolicy()[policyMode].enabled;
  }

  assertModeAllowedByPolicy(mode: PermissionMode): void {
    if (this.isModeAllowedByPolicy(mode)) return;
    throw new CodedError('PERMISSION_MODE_DISABLED', { details: { kind: 'permission', mode } });
  }

  /** The deprecated switch selects full access where the profile allows it, until the user chooses a mode. */
  #readPreference(): PreferredPermissionMode {
    const { preference, isDeprecatedAutoPassAllEnabled } = this.#deps;
    const preferred = preference.getPermissionModePreference();
    const passesAll = preferred.source !== 'user' && isDeprecatedAutoPassAllEnabled?.();
    return passesAll && this.isModeAllowedByPolicy('full_access')
      ? { mode: 'full_access', source: 'system' }
      : preferred;
  }

  #assertPossible(mode: PermissionMode): void {
    const { sandbox, platform } = this.#deps;
    if (mode === 'restricted_access' && !sandbox.isRestrictedAccessAvailable()) {
      throw unavailable(
        mode,
        'Restricted access requires an enabled sandbox and restricted file access setting.',
      );
    }
    if (mode !== 'auto_review') return;
    if (!autoReviewPlatforms.includes(platform)) {
      throw unavailable(mode, 'Auto Mode is not supported on this platform.');
    }
    if (!sandbox.isAutoReviewSandboxEnabled()) {
      throw unavailable(mode, 'Auto Mode requires an enabled and available sandbox.');
    }
  }

  #correct(mode: PermissionMode): PermissionModeState {
    return this.commitMode(mode, 'system');
  }

  #findFallback(preferred: PermissionMode): PermissionMode {
    const canReview =
      preferred === 'full_access' &&
      this.isModeAllowedByPolicy('auto_review') &&
      this.#cachedAutoReviewAvailability() === true;
    return canReview ? 'auto_review' : 'request_approval';
  }

  /** Returns undefined if availability has not been checked in the current context. */
  #cachedAutoReviewAvailability(): boolean | undefined {
    const isCurrent = this.#autoReview?.context === this.#getAvailabilityContext();
    return isCurrent ? this.#autoReview?.available : undefined;
  }

  #getAvailabilityContext(): string {
    const { sandbox, getProfileGeneration } = this.#deps;
    return JSON.stringify([
      getChatIdentityScope()?.activationId,
      getProfileGeneration(),
      sandbox.isAutoReviewSandboxEnabled(),
    ]);
  }
}

function unavailable(mode: PermissionMode, reason: string): CodedError {
  return new CodedError('PERMISSION_MODE_UNAVAILABLE', {
    details: { kind: 'permission', mode, reason },
  });
}

const log = createCategoryLogger('PermissionMode');

export const permissionModeService = new PermissionModeService({
  preference: new PermissionPreference({ secrets: () => getShell().secrets, log }),
  securityPolicy: () => AppProfile.agent.securityPolicy(),
  getProfileGeneration: () => AppProfile.runtimeGeneration,
  sandbox: permissionSandbox,
  waitForSandbox,
  findReviewModel: async () => noReviewModel,
  isDeprecatedAutoPassAllEnabled: createAutoPassAllSwitch({
    processEnvironment: process.env,
    loadDotEnv: loadDovriDotEnv,
    log,
  }),
  platform: process.platform,
  log,
});

/** Calls the listener when the mode in force may have changed, including by the organisation's policy. */
export function onPermissionModeChanged(listener: () => void): Dispose {
  const subscriptions = [
    permissionModeService.onStateChanged(listener),
    AppProfile.onRuntimeChange(listener),
  ];
  return () => disposeAll(subscriptions);
}
