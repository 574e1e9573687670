import type { Dispose } from '#shared/async/disposable.ts';

interface ListState {
  /** Undefined until the cloud has answered. */
  cloudAvailable?: boolean;
  loading?: boolean;
  refreshing?: boolean;
  loadingMore?: boolean;
  error?: unknown;
  cloudError?: unknown;
  authPending?: boolean;
}

interface Deps {
  isCurrent: () => boolean;
  ensurePresets: () => Promise<{ created: boolean }>;
  refresh: () => unknown;
}

/** Asks for the sample artifacts once, after the list has loaded without trouble. */
export class ArtifactPresetProvisioner {
  readonly #deps: Deps;
  #isActive = false;
  #wasAttempted = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  activate(): Dispose {
    this.#isActive = true;
    return () => {
      this.#isActive = false;
    };
  }

  update(list: ListState, enabled: boolean): void {
    const { isCurrent, ensurePresets, refresh } = this.#deps;
    const isUnsettled = [
      list.loading,
      list.refreshing,
      list.loadingMore,
      list.error,
      list.cloudError,
      list.authPending,
    ].some(Boolean);
    if (
      !this.#isActive ||
      !enabled ||
      this.#wasAttempted ||
      !isCurrent() ||
      !list.cloudAvailable ||
      isUnsettled
    )
      return;
    this.#wasAttempted = true;
    ensurePresets()
      .then(({ created }) => created && this.#isActive && isCurrent() && refresh())
      // The user has not asked for samples, so their absence is no error.
      .catch(() => {});
  }
}
