import type { ShellWindow } from '#platform/shell/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { APP_UPDATE_IPC } from '#shared/desktop-api/channels.ts';
import { errorMessage } from '#shared/errors.ts';
import {
  type AppUpdateState,
  type AppUpdateStateFields,
  AppUpdateStateType,
  type ReinstallHints,
  type UpdateOffer,
  type UpdatePolicyState,
  type UpdateProgress,
} from '#shared/updates/update-state.ts';
import { createFallbackPolicyState } from './install-info.ts';

interface Deps {
  getPolicyState: () => Promise<UpdatePolicyState>;
  /** Returns the windows to notify of each change. */
  getWindows: () => Iterable<Pick<ShellWindow, 'isClosed' | 'page'>>;
}

interface CheckFailure {
  /** One of the codes of a failed check. */
  code: string;
  explicit?: boolean;
}

/** Holds the one update state. The update providers set it, and every window follows it. */
export class AppUpdateStateService<Diagnostics = unknown> {
  readonly #deps: Deps;
  readonly #changed = new Emitter<AppUpdateState>();
  #state: AppUpdateState = {
    type: AppUpdateStateType.Idle,
    policy: createFallbackPolicyState(new Error('The update policy has not been read yet')),
  };
  #diagnostics: Diagnostics | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get state(): AppUpdateState {
    return this.#state;
  }

  get diagnostics(): Diagnostics | undefined {
    return this.#diagnostics;
  }

  readonly onStateChange = this.#changed.on;

  /** Reads the policy again. Never rejects: a policy that cannot be read forbids updates. */
  async refreshPolicyState(): Promise<UpdatePolicyState> {
    let policy: UpdatePolicyState;
    try {
      policy = await this.#deps.getPolicyState();
    } catch (error) {
      policy = createFallbackPolicyState(error);
    }
    // The state may have changed in the meantime.
    this.#state = { ...this.#state, policy };
    return policy;
  }

  setDisabled(): void {
    this.#set({ type: AppUpdateStateType.Disabled });
  }

  setIdle(options: { explicit?: boolean; notAvailableVersion?: string } = {}): void {
    const { explicit, notAvailableVersion: version } = options;
    this.#set({
      type: AppUpdateStateType.Idle,
      explicit,
      ...(version !== undefined && { notAvailable: { version } }),
    });
  }

  setCheckingForUpdates(): void {
    this.#set({ type: AppUpdateStateType.CheckingForUpdates });
  }

  setCheckUnavailable({ code, explicit }: CheckFailure): void {
    this.#set({ type: AppUpdateStateType.CheckUnavailable, code, explicit });
  }

  setCheckRejected({ code, explicit }: CheckFailure): void {
    this.#set({ type: AppUpdateStateType.CheckRejected, code, explicit });
  }

  /** `code` is the class of the failure, if it has one that users understand. */
  setError(error: unknown, options: { code?: string; explicit?: boolean } = {}): void {
    this.#set({ type: AppUpdateStateType.Error, message: errorMessage(error), ...options });
  }

  setAvailableForDownload(update: UpdateOffer): void {
    this.#set({ type: AppUpdateStateType.AvailableForDownload, update });
  }

  setDownloading(update: UpdateOffer, progress?: UpdateProgress): void {
    this.#set({ type: AppUpdateStateType.Downloading, update, progress });
  }

  setReady(update: UpdateOffer): void {
    this.#set({ type: AppUpdateStateType.Ready, update });
  }

  setRestarting(update?: UpdateOffer): void {
    this.#set({ type: AppUpdateStateType.Restarting, update });
  }

  setReinstallRequired(installer: ReinstallHints): void {
    this.#set({ type: AppUpdateStateType.ReinstallRequired, ...installer });
  }

  setDiagnostics(record: Diagnostics): void {
    this.#diagnostics = record;
  }

  #set(fields: AppUpdateStateFields): void {
    const state: AppUpdateState = { ...fields, policy: this.#state.policy };
    this.#state = state;
    this.#changed.emit(state);
    for (const window of this.#deps.getWindows()) {
      if (!window.isClosed) window.page.send(APP_UPDATE_IPC.STATE_CHANGED, state);
    }
  }
}
