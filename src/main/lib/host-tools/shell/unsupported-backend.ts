import {
  type HostPreparationStatus,
  type SandboxBackend,
  unprivilegedHostStatus,
} from './sandbox-backend.ts';

/** Stands for a platform without a sandbox, and refuses every command. */
export class VzxUnsupportedBackend implements SandboxBackend {
  readonly id = 'unsupported-platform';
  readonly displayName = 'Unsupported Platform';
  readonly #platform: string;

  constructor(platform: string) {
    this.#platform = platform;
  }

  isSupported(): boolean {
    return false;
  }

  isAvailable(): boolean {
    return false;
  }

  getUnavailableReason(): string {
    return `Sandbox execution does not support platform: ${this.#platform}`;
  }

  async getHostPreparationStatus(): Promise<HostPreparationStatus> {
    return unprivilegedHostStatus(this.getUnavailableReason());
  }

  async prepareHost(): Promise<never> {
    throw new Error(this.getUnavailableReason());
  }

  scheduleRuntimePreparation(): void {}

  async runBash(): Promise<never> {
    throw new Error(this.getUnavailableReason());
  }
}
