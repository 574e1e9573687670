import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Listen } from '../api.ts';
import type { BusConnection } from './dbus/bus-connection.ts';

const interval = 5000;
const loginManager = 'org.freedesktop.login1.Manager';

interface Deps {
  /** The bus on which Linux announces sleep. */
  systemBus?: BusConnection;
  log: CategoryLogger;
}

/** Reports when the system goes to sleep and wakes. Watching begins with the first listener. */
export class SleepWatch {
  readonly #deps: Deps;
  readonly #suspending = new Emitter();
  readonly #resumed = new Emitter<{ asleepSince: number }>();
  #isWatching = false;
  #wall = 0;
  #monotonic = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  readonly onSuspending: Listen = (listener) => {
    this.#watch();
    return this.#suspending.on(listener);
  };

  readonly onResumed: Listen<{ asleepSince: number }> = (listener) => {
    this.#watch();
    return this.#resumed.on(listener);
  };

  #watch(): void {
    if (this.#isWatching) return;
    this.#isWatching = true;
    this.#readClocks();
    let isFirst = true;
    const look = (): void => {
      // The application starts faster if this waits.
      if (isFirst) void this.#listenToSystem();
      isFirst = false;
      const { asleepSince, asleep } = this.#readClocks();
      if (asleep > interval) this.#resumed.emit({ asleepSince });
    };
    setInterval(look, interval).unref();
  }

  /**
   * Detects sleep on every system: the wall clock keeps running while the monotonic clock stands still. On macOS, Node's
   * monotonic clock keeps running too, so there a timer that fires half a minute late counts as sleep.
   */
  #readClocks(): { asleepSince: number; asleep: number } {
    const asleepSince = this.#wall;
    const longestAwake =
      process.platform === 'darwin' ? 6 * interval : performance.now() - this.#monotonic;
    const asleep = Date.now() - this.#wall - longestAwake;
    this.#wall = Date.now();
    this.#monotonic = performance.now();
    return { asleepSince, asleep };
  }

  /** Follows the system's own announcements, which come at once. */
  async #listenToSystem(): Promise<void> {
    try {
      const bus = await this.#deps.systemBus?.connect();
      if (!bus) return;
      let asleepSince = Date.now();
      bus.connection.on('message', ({ interface: source, member, body = [] }) => {
        if (source !== loginManager || member !== 'PrepareForSleep') return;
        const [isGoingToSleep] = body;
        if (isGoingToSleep) {
          asleepSince = Date.now();
          this.#suspending.emit();
        } else {
          // The clocks must not report the same sleep again.
          this.#readClocks();
          this.#resumed.emit({ asleepSince });
        }
      });
      await bus.addMatch(
        `type='signal',sender='org.freedesktop.login1',interface='${loginManager}',member='PrepareForSleep'`,
      );
    } catch (error) {
      this.#deps.log.info('The system does not announce sleep', { error: errorMessage(error) });
    }
  }
}
