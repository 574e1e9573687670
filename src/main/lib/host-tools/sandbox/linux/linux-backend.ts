import { t } from '#main/lib/desktop/language.ts';
import type { LaunchResult } from '../../shell/shell-execution.ts';
import {
  type HostPreparationStatus,
  type SandboxBackend,
  type SandboxRequest,
  unprivilegedHostStatus,
} from '../../shell/sandbox-backend.ts';
import { getSandboxResourceDirectory } from '../sandbox-resources.ts';
import {
  canMountDescriptors,
  type LinuxCapabilities,
  probeVzxLinuxCapabilities,
  runSmokeTest,
  unavailableCapabilities,
} from './capabilities.ts';
import { VzxLinuxError } from './linux-error.ts';
import {
  type LinuxRuntime,
  type ProbeHost,
  systemProbeHost,
  verifyLinuxRuntime,
} from './linux-runtime.ts';
import { findRemedy } from './remedy.ts';
import { runBubblewrap } from './run-bubblewrap.ts';

interface Options {
  resourceRoot?: string;
  runtimeResolver?: (resourceRoot: string) => LinuxRuntime;
  capabilityProbe?: (runtime: LinuxRuntime) => LinuxCapabilities;
  arch?: string;
  host?: ProbeHost;
}

/** Confines commands with Bubblewrap. */
export class VzxLinuxBackend implements SandboxBackend {
  readonly id = 'linux-bwrap';
  readonly displayName = 'Linux Bubblewrap';
  readonly #options: Options;
  readonly #arch: string;
  readonly #host: ProbeHost;
  #runtime: LinuxRuntime | undefined;
  #capabilities: LinuxCapabilities | undefined;
  #optionalArguments: string[] | undefined;
  #mountsDescriptors: boolean | undefined;

  constructor(options: Options = {}) {
    this.#options = options;
    this.#arch = options.arch ?? process.arch;
    this.#host = options.host ?? systemProbeHost;
  }

  isSupported(): boolean {
    return this.#arch === 'x64' || this.#arch === 'arm64';
  }

  isAvailable(): boolean {
    return this.probe().ready;
  }

  getUnavailableReason(): string {
    return this.probe().reason ?? 'Linux VZX runtime is unavailable';
  }

  getRemedy(): { text: string; command?: string } | undefined {
    const remedy = findRemedy(this.probe(), this.#host);
    return remedy && { ...remedy, text: t(remedy.text) };
  }

  async getHostPreparationStatus(): Promise<HostPreparationStatus> {
    return unprivilegedHostStatus(this.isAvailable() ? null : this.getUnavailableReason());
  }

  async prepareHost(): Promise<void> {
    if (!this.isAvailable()) throw new Error(this.getUnavailableReason());
  }

  scheduleRuntimePreparation(): void {
    setImmediate(() => this.probe());
  }

  async runBash(request: SandboxRequest): Promise<LaunchResult> {
    const { selectedBwrap: bwrap } = this.probe();
    if (!bwrap || !this.#runtime) throw new Error(this.getUnavailableReason());
    // Versions before 0.8 lack this option. It is a second line of defence against kernel faults.
    const hardening = ['--disable-userns'];
    this.#optionalArguments ??=
      runSmokeTest(bwrap, hardening, this.#host).status === 0 ? hardening : [];
    this.#mountsDescriptors ??= canMountDescriptors(bwrap, this.#host);
    const { launcher } = this.#runtime;
    const [options, mountsDescriptors] = [this.#optionalArguments, this.#mountsDescriptors];
    return runBubblewrap({ bwrap, launcher, options, mountsDescriptors }, request);
  }

  /** Returns what this computer can do. The first result holds until the application restarts. */
  probe(): LinuxCapabilities {
    this.#capabilities ??= this.#probe();
    return this.#capabilities;
  }

  #probe(): LinuxCapabilities {
    if (!this.isSupported()) {
      return unavailableCapabilities(`Linux VZX does not support architecture ${this.#arch}`);
    }
    const {
      resourceRoot = getSandboxResourceDirectory(),
      runtimeResolver = (root) => verifyLinuxRuntime(root, this.#host),
      capabilityProbe = (runtime) => probeVzxLinuxCapabilities(runtime, this.#host),
    } = this.#options;
    try {
      this.#runtime = runtimeResolver(resourceRoot);
      return capabilityProbe(this.#runtime);
    } catch (error) {
      return unavailableCapabilities(toLinuxError(error).message);
    }
  }
}

function toLinuxError(cause: unknown): VzxLinuxError {
  if (cause instanceof VzxLinuxError) return cause;
  return new VzxLinuxError('VZX_LINUX_RESOURCE_INTEGRITY_FAILED', {
    phase: 'prepare',
    message: 'Linux VZX runtime verification failed',
    cause,
  });
}
