import type { AuthManager } from '#main/auth/auth-manager.ts';
import type { FeatureScope } from '#main/lib/config/gates/feature-scope.ts';
import type { registerFeatureGate } from '#main/lib/config/gates/gate-registry.ts';
import { parseEnabled, parseIfText } from '#main/lib/config/gates/value-rules.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import type { ExecutionEnvironmentStore } from '../../shell/execution-environment-store.ts';
import { type LocalOverrideStore, VZX_DEBUG_SWITCH_COORDINATE } from './local-overrides.ts';

const VZX_NETWORK_CONTROL_FEATURE_KEY = 'sandbox.network-control.enabled';

export type NetworkAccounts = Pick<
  AuthManager,
  | 'getAuthRuntimeLaunchContextSnapshot'
  | 'matchesAuthRuntimeIdentity'
  | 'onAuthContextChanged'
  | 'onAuthContextCommitted'
  | 'onAuthContextCleared'
>;

interface Deps {
  isSupported: () => boolean;
  environments: Pick<ExecutionEnvironmentStore, 'get'>;
  overrides: Pick<LocalOverrideStore, 'readLocalMirtOverride' | 'getRevocationSignal'>;
  registerGate: typeof registerFeatureGate;
  getAccounts: () => NetworkAccounts | undefined;
  onProfileChange: (listener: () => void) => Dispose;
}

export function isNetworkControlSupported(platform: string = process.platform): boolean {
  return ['linux', 'darwin', 'win32'].includes(platform);
}

/** Decides whether a conversation's network is managed, and ends managed executions when the terms change. */
export class NetworkControl {
  readonly #deps: Deps;
  /** Exists while the gate is on. */
  #rollout: AbortController | undefined;
  #generation = 0;
  #identity: { signal: AbortSignal; isCurrent: () => boolean; dispose: Dispose } | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  readonly registerVzxNetworkControlFeature = (
    scope: Pick<FeatureScope, 'isCurrent'> | undefined,
  ): void => {
    const generation = ++this.#generation;
    this.#setRollout(false);
    const accept = (value: unknown): void => {
      if (generation !== this.#generation || !scope?.isCurrent()) return;
      this.#setRollout(parseEnabled(parseIfText(value)));
    };
    this.#deps.registerGate({
      key: VZX_NETWORK_CONTROL_FEATURE_KEY,
      defaults: false,
      dispatchDeletedAsNull: true,
      requireConfirmedInitialResponse: true,
      onChange: accept,
      onFetchRecovered: accept,
      onReset: () => {
        if (generation !== this.#generation) return;
        this.#generation++;
        this.#setRollout(false);
      },
    });
  };

  /** Returns a signal while the conversation's network is managed. It aborts when that no longer holds. */
  getVzxManagedNetworkSignal(subChatId: string): AbortSignal | undefined {
    const { environments, isSupported, overrides } = this.#deps;
    if (environments.get(subChatId) !== 'vzx' || !isSupported()) return undefined;
    const { namespace, key } = VZX_DEBUG_SWITCH_COORDINATE;
    if (!this.#rollout && overrides.readLocalMirtOverride(namespace, key) !== true)
      return undefined;
    return AbortSignal.any([
      ...(this.#rollout ? [this.#rollout.signal] : []),
      overrides.getRevocationSignal(),
      this.getVzxNetworkIdentitySignal(),
    ]);
  }

  /** Returns a signal that aborts when the signed-in identity ends. It is aborted if there is none. */
  getVzxNetworkIdentitySignal(): AbortSignal {
    if (this.#identity?.isCurrent() && !this.#identity.signal.aborted) return this.#identity.signal;
    this.#identity?.dispose();
    const { getAccounts, onProfileChange } = this.#deps;
    const accounts = getAccounts();
    const snapshot = accounts?.getAuthRuntimeLaunchContextSnapshot();
    if (!accounts || !snapshot) {
      return AbortSignal.abort(new Error('VZX network identity unavailable'));
    }
    const controller = new AbortController();
    const isCurrent = (): boolean =>
      getAccounts() === accounts && accounts.matchesAuthRuntimeIdentity(snapshot);
    const dispose = (): void => {
      controller.abort(new Error('VZX network identity revoked'));
      disposeAll(subscriptions.splice(0));
    };
    const check = (): void => {
      if (!isCurrent()) dispose();
    };
    const subscriptions = [
      accounts.onAuthContextChanged(check),
      accounts.onAuthContextCommitted(check),
      accounts.onAuthContextCleared(check),
      onProfileChange(check),
    ];
    this.#identity = { signal: controller.signal, isCurrent, dispose };
    check();
    return controller.signal;
  }

  #setRollout(isOn: boolean): void {
    if (isOn) {
      this.#rollout ??= new AbortController();
      return;
    }
    this.#rollout?.abort();
    this.#rollout = undefined;
  }
}
