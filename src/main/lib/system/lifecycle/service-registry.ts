import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

export interface StartedService {
  dispose(): void | Promise<void>;
}

/** How long one service may take to end before the quit goes on without it. */
const disposeTimeout = 3000;

/** Knows every service that runs and ends them all when the application quits. */
export class ServiceRegistry {
  readonly #services = new Map<string, StartedService>();
  readonly #changed = new Emitter();
  readonly #log: CategoryLogger;
  #isShuttingDown = false;

  constructor({ log }: { log: CategoryLogger }) {
    this.#log = log;
  }

  /** True once services are being ended: from here on nothing starts and no quit can be taken back. */
  get isShuttingDown(): boolean {
    return this.#isShuttingDown;
  }

  /** The running services, the earliest first. */
  get names(): string[] {
    return Array.from(this.#services.keys());
  }

  readonly onChanged = this.#changed.on;

  /**
   * Takes over the service until the returned function gives it back. When this throws, the caller still
   * owns what it started and ends it.
   */
  register(name: string, service: StartedService): Dispose {
    if (this.#isShuttingDown) throw new CodedError('SERVICE_REGISTRY_SHUTTING_DOWN');
    if (this.#services.has(name)) {
      throw new CodedError('SERVICE_ALREADY_REGISTERED', { details: { kind: 'service', name } });
    }
    this.#services.set(name, service);
    this.#changed.emit();
    return () => {
      if (this.#services.get(name) !== service) return;
      this.#services.delete(name);
      this.#changed.emit();
    };
  }

  /** Ends the services, the latest first since it may need the earlier ones. */
  async shutDown(): Promise<void> {
    this.#isShuttingDown = true;
    for (const [name, service] of Array.from(this.#services).toReversed()) {
      try {
        await withDeadline(disposeTimeout, async () => service.dispose());
      } catch (error) {
        this.#log.warn('Service did not end cleanly', { name, error: errorMessage(error) });
      }
    }
    this.#services.clear();
  }
}

export const serviceRegistry = new ServiceRegistry({
  log: createCategoryLogger('ServiceRegistry'),
});
