import { t } from '#main/lib/desktop/language.ts';
import type { PermissionSandbox } from '#main/lib/permissions/permission-sandbox.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { ShellLauncher } from './shell-execution.ts';

export interface SandboxState {
  supported: boolean;
  available: boolean;
  unavailableReason: string | null;
}

/** A platform's sandbox implements this. The launcher, the settings and the permission modes all read it. */
export interface SandboxBackend {
  getState(): SandboxState;
  launch: ShellLauncher;
  /** Is true if file tools and web requests are confined too; they run in the main process. */
  readonly restrictsHostTools: boolean;
  prepareExecution?(): Promise<void>;
  clearExecutionGrants?(): void;
}

/** Holds the sandbox backend of this platform, if there is one. */
export class SandboxService {
  #backend: SandboxBackend | undefined;

  register(backend: SandboxBackend): Dispose {
    this.#backend = backend;
    return () => {
      if (this.#backend === backend) this.#backend = undefined;
    };
  }

  getState(): SandboxState {
    if (this.#backend) return this.#backend.getState();
    return { supported: false, available: false, unavailableReason: t('settings.sandbox.missing') };
  }

  getAvailableBackend(): SandboxBackend | undefined {
    return this.#backend?.getState().available ? this.#backend : undefined;
  }

  /** Returns the view that the permission modes read. `isChosen` tells whether commands run in the sandbox. */
  toPermissionSandbox(isChosen: () => boolean): PermissionSandbox {
    const isEnabled = (): boolean => this.getAvailableBackend() !== undefined && isChosen();
    return {
      isRestrictedAccessAvailable: () => isEnabled() && this.#backend?.restrictsHostTools === true,
      isAutoReviewSandboxEnabled: isEnabled,
      clearLinuxExecutionGrants: () => this.#backend?.clearExecutionGrants?.(),
    };
  }
}

export const vzxService = new SandboxService();
