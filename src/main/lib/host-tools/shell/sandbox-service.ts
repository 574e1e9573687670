import type { Dispose } from '#shared/async/disposable.ts';
import type { HostPreparationStatus, HostRepair, SandboxBackend } from './sandbox-backend.ts';
import { VzxUnsupportedBackend } from './unsupported-backend.ts';

export interface SandboxState {
  supported: boolean;
  available: boolean;
  unavailableReason: string | null;
}

/** Holds the sandbox backend of this platform. The launcher, the settings and the permission modes all read it. */
export class SandboxService {
  #backend: SandboxBackend | undefined;
  #markRegistered = (): void => {};
  /** Resolves once the backend is known. Until then the sandbox seems to be unsupported. */
  readonly registered = new Promise<void>((resolve) => (this.#markRegistered = resolve));

  get backend(): SandboxBackend {
    return this.#backend ?? new VzxUnsupportedBackend(process.platform);
  }

  register(backend: SandboxBackend): Dispose {
    this.#backend = backend;
    this.#markRegistered();
    return () => {
      if (this.#backend === backend) this.#backend = undefined;
    };
  }

  getState(): SandboxState {
    const { backend } = this;
    const available = backend.isAvailable();
    const unavailableReason = available ? null : backend.getUnavailableReason();
    return { supported: backend.isSupported(), available, unavailableReason };
  }

  getHostPreparationStatus(): Promise<HostPreparationStatus> {
    return this.backend.getHostPreparationStatus();
  }

  prepareHost(): Promise<void> {
    return this.backend.prepareHost();
  }

  async repairHost(repair: HostRepair): Promise<void> {
    await this.backend.repairHost?.(repair);
  }
}

export const vzxService = new SandboxService();
