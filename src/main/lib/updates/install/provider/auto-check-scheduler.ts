import { longestTimerMs } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AppProfileFacade } from '#shared/profile/app-profile.ts';
import { computePeakDelaySecs } from '../../state/check/update-checks.ts';

interface Deps {
  /** Returns the timing that the product profile sets, if any. */
  getTiming: AppProfileFacade['policy']['upgradeAutoCheck'];
  isAutoUpdateEnabled: () => boolean;
  /** Runs an automatic check. */
  check: () => Promise<unknown>;
  log: CategoryLogger;
}

/** Decides when the application looks for updates by itself. The product profile selects one by its id. */
interface AutoCheckSchedulerStrategy {
  readonly id: string;
  create: (deps: Deps) => AutoCheckScheduler;
}

const hourMs = 3_600_000;
const defaultTiming = { interval: 4 * hourMs, min: 5 * 60_000, max: 7 * 24 * hourMs };
/** The start of the application has to be over. */
const firstCheckDelayMs = 60_000;

/** Keeps one automatic check armed, with the profile's timing where it gives one. */
export class AutoCheckScheduler {
  readonly #deps: Deps;
  #intervalMs: number | undefined;
  #timer: NodeJS.Timeout | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  armFirst(): void {
    this.#arm(firstCheckDelayMs);
  }

  /** Checks soon after the user has signed in, because nobody can ask the service before. */
  armAfterSignIn(): void {
    const seconds = this.#timing.loginInitialDelaySecs;
    this.#arm(seconds === undefined ? firstCheckDelayMs : seconds * 1000);
  }

  /** Sets the interval that the update service asks for, within the limits. */
  setServiceInterval(sent: unknown): void {
    const { defaultIntervalSecs, minIntervalSecs, maxIntervalSecs } = this.#timing;
    const toMs = (seconds: number | undefined, otherwise: number) =>
      seconds === undefined ? otherwise : seconds * 1000;
    const wanted =
      typeof sent === 'number' ? sent : toMs(defaultIntervalSecs, defaultTiming.interval);
    const min = toMs(minIntervalSecs, defaultTiming.min);
    this.#intervalMs = Math.max(min, Math.min(wanted, toMs(maxIntervalSecs, defaultTiming.max)));
  }

  armNextAutoPoll(): void {
    if (this.#intervalMs === undefined) this.setServiceInterval(undefined);
    const intervalMs = this.#intervalMs!;
    this.#deps.log.info('[NativeUpdater] Arm next auto poll', { intervalMs });
    this.#arm(intervalMs);
  }

  get #timing() {
    return this.#deps.getTiming() ?? {};
  }

  /** Schedules the next check, later in the peak hours. */
  #arm(delayMs: number): void {
    const { isAutoUpdateEnabled, check, log } = this.#deps;
    clearTimeout(this.#timer);
    const due = new Date(Date.now() + delayMs);
    const random = (limit: number) => Math.floor(Math.random() * limit);
    const peakDelayMs = computePeakDelaySecs(this.#timing, due, random) * 1000;
    this.#timer = setTimeout(
      () => {
        // The check may be skipped, and the user can change the setting at any time.
        this.armNextAutoPoll();
        if (!isAutoUpdateEnabled()) return;
        check().catch((error: unknown) =>
          log.warn('[NativeUpdater] Automatic check failed', { error: errorMessage(error) }),
        );
      },
      Math.min(delayMs + peakDelayMs, longestTimerMs),
    ).unref();
  }
}

const standard: AutoCheckSchedulerStrategy = {
  id: 'default',
  create: (deps) => new AutoCheckScheduler(deps),
};

const strategies: readonly AutoCheckSchedulerStrategy[] = [standard];

/** Returns the scheduler with the id, or the default one. */
export function resolveAutoCheckSchedulerStrategy(
  id: string | undefined,
): AutoCheckSchedulerStrategy {
  return strategies.find((strategy) => strategy.id === id) ?? standard;
}
