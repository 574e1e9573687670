import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ProbeOptions } from './network-prober.ts';

export interface AutoProbeConfig {
  autoProbeEnabled: boolean;
  /** The least time between two automatic probes. */
  autoProbeIntervalMs: number;
  autoProbeRecoveryEnabled: boolean;
  autoProbeRecoveryDelayMs: number;
}

interface AutoProbeDeps {
  getNetworkTelemetryConfig: () => AutoProbeConfig;
  runProbe: (options: ProbeOptions) => Promise<unknown>;
  log: CategoryLogger;
}

export const defaultAutoProbeConfig: AutoProbeConfig = {
  autoProbeEnabled: true,
  autoProbeIntervalMs: 5 * 60_000,
  autoProbeRecoveryEnabled: true,
  autoProbeRecoveryDelayMs: 60_000,
};

/** Probes the network after failures, at a limited rate, so that diagnostics show the state at that time. */
export class AutoProbe {
  readonly #deps: AutoProbeDeps;
  #isRunning = false;
  #lastStartedAt = -Infinity;
  #recovery: { trigger: string; endpoint?: string } | undefined;
  #recoveryTimer: NodeJS.Timeout | undefined;

  constructor(deps: AutoProbeDeps) {
    this.#deps = deps;
  }

  /** Runs a probe unless one is running or has run recently. Never rejects. */
  async startAutoProbe(
    trigger: string,
    endpoint?: string,
    { ignoreCooldown = false } = {},
  ): Promise<void> {
    const { getNetworkTelemetryConfig, runProbe, log } = this.#deps;
    const { autoProbeEnabled, autoProbeIntervalMs } = getNetworkTelemetryConfig();
    const isCoolingDown = !ignoreCooldown && Date.now() - this.#lastStartedAt < autoProbeIntervalMs;
    if (!autoProbeEnabled || this.#isRunning || isCoolingDown) return;
    this.#isRunning = true;
    this.#lastStartedAt = Date.now();
    try {
      await runProbe({
        reason: 'auto',
        trigger,
        endpoint,
        timeoutMs: 3000,
        globalTimeoutMs: 20_000,
        targetConcurrency: 2,
        maxTargets: endpoint ? 1 : 4,
        suppressAutoProbe: true,
      });
    } catch (error) {
      log.warn('Auto network probe failed', { trigger, error: errorMessage(error) });
    } finally {
      this.#isRunning = false;
    }
  }

  /** Schedules one later probe, for the latest failure that is reported until then. */
  scheduleRecoveryProbe(trigger: string, endpoint?: string): void {
    const config = this.#deps.getNetworkTelemetryConfig();
    if (!config.autoProbeEnabled || !config.autoProbeRecoveryEnabled) return;
    this.#recovery = { trigger, endpoint };
    this.#recoveryTimer ??= setTimeout(
      () => this.#recover(),
      config.autoProbeRecoveryDelayMs,
    ).unref();
  }

  cancelRecoveryProbe(): void {
    clearTimeout(this.#recoveryTimer);
    this.#recoveryTimer = undefined;
    this.#recovery = undefined;
  }

  #recover(): void {
    const failure = this.#recovery;
    this.cancelRecoveryProbe();
    if (!failure) return;
    const options = { ignoreCooldown: true };
    void this.startAutoProbe(`${failure.trigger}:recovery`, failure.endpoint, options);
  }
}
