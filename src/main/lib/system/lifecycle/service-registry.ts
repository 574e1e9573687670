import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

export interface StartedService {
  dispose(): void | Promise<void>;
}

/** How long one service may take to stop before the quit continues without it. */
const disposeTimeoutMs = 3000;

/** Tracks the running services and disposes them when the application quits. */
export class ServiceRegistry {
  readonly #services = new Map<string, StartedService>();
  /** Names in the order in which they were first reserved or registered. */
  readonly #order = new Set<string>();
  readonly #changed = new Emitter();
  readonly #log: CategoryLogger;
  #isShuttingDown = false;

  readonly onChanged = this.#changed.on;

  constructor({ log }: { log: CategoryLogger }) {
    this.#log = log;
  }

  /** True once disposal has begun. From then on nothing starts and the quit cannot be cancelled. */
  get isShuttingDown(): boolean {
    return this.#isShuttingDown;
  }

  /** Lists the running services in start order. */
  get names(): string[] {
    return Array.from(this.#order).filter((name) => this.#services.has(name));
  }

  /** Fixes the shutdown order of services in advance, so that it does not depend on which starts faster. */
  reserve(names: readonly string[]): void {
    for (const name of names) this.#order.add(name);
  }

  /**
   * Registers a service and returns a function that unregisters it. Throws during shutdown or if the name is
   * taken; the caller must then dispose the service itself.
   */
  register(name: string, service: StartedService): Dispose {
    if (this.#isShuttingDown) throw new CodedError('SERVICE_REGISTRY_SHUTTING_DOWN');
    if (this.#services.has(name)) {
      throw new CodedError('SERVICE_ALREADY_REGISTERED', { details: { kind: 'service', name } });
    }
    this.#order.add(name);
    this.#services.set(name, service);
    this.#changed.emit();
    return () => {
      if (this.#services.get(name) !== service) return;
      this.#services.delete(name);
      this.#changed.emit();
    };
  }

  /** Disposes the services one by one in reverse order, because later ones may use earlier ones. */
  async shutDown(): Promise<void> {
    this.#isShuttingDown = true;
    for (const name of this.names.toReversed()) {
      try {
        await withDeadline(disposeTimeoutMs, async () => this.#services.get(name)?.dispose());
      } catch (error) {
        this.#log.warn('Failed to dispose service', { name, error: errorMessage(error) });
      }
    }
    this.#services.clear();
  }
}

export const serviceRegistry = new ServiceRegistry({
  log: createCategoryLogger('ServiceRegistry'),
});
