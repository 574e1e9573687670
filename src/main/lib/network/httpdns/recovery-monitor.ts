import type { CategoryLogger } from '#shared/logger.ts';

interface RecoveryMonitorOptions {
  log: CategoryLogger;
  /** Returns undefined when there is no client left to monitor. */
  isHealthy: () => boolean | undefined;
  onRecovered: () => void;
}

const STARTUP_RECOVERY_INTERVAL_MS = 5000;
const STARTUP_RECOVERY_MAX_ATTEMPTS = 6;
const RECOVERY_CHECK_INTERVAL_MS = 60_000;

/** Polls an unhealthy client until it recovers, more often just after start-up. */
export class RecoveryMonitor {
  readonly #options: RecoveryMonitorOptions;
  #timer: NodeJS.Timeout | undefined;
  #checksLeft = Infinity;

  constructor(options: RecoveryMonitorOptions) {
    this.#options = options;
  }

  start(mode: 'startup' | 'standard'): void {
    if (this.#timer) return;
    const isStartup = mode === 'startup';
    this.#checksLeft = isStartup ? STARTUP_RECOVERY_MAX_ATTEMPTS : Infinity;
    const interval = isStartup ? STARTUP_RECOVERY_INTERVAL_MS : RECOVERY_CHECK_INTERVAL_MS;
    this.#timer = setInterval(() => this.#check(), interval).unref();
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  #check(): void {
    const { log, isHealthy, onRecovered } = this.#options;
    try {
      const health = isHealthy();
      if (health !== false) this.stop();
      if (health) onRecovered();
    } catch (error) {
      log.warn('[dns-resolver] Recovery check threw:', error);
    }
    this.#checksLeft -= 1;
    if (!this.#timer || this.#checksLeft > 0) return;
    log.info('[dns-resolver] Startup recovery attempts exhausted, switching to standard interval');
    this.stop();
    this.start('standard');
  }
}
