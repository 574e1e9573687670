import { AsyncResource } from 'node:async_hooks';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';

/** A service that is created when somebody first uses it. */
export class LazyService<Service> {
  readonly #create: () => Service;
  readonly #created = new Emitter<Service>();
  #service: { value: Service } | undefined;

  constructor(create: () => Service) {
    this.#create = create;
  }

  readonly get = (): Service => {
    if (!this.#service) {
      this.#service = { value: this.#create() };
      this.#created.emit(this.#service.value);
    }
    return this.#service.value;
  };

  /** Calls `start` once the service is in use, maybe at once, and what it returns when disposed. */
  readonly follow = (start: (service: Service) => Dispose): Dispose => {
    let stop: Dispose | undefined;
    // What follows the service outlives the call that uses it first, so it must not inherit the caller's identity.
    const begin = AsyncResource.bind((service: Service) => void (stop = start(service)));
    const stopWaiting = this.#created.on(begin);
    if (this.#service) begin(this.#service.value);
    return () => {
      stopWaiting();
      stop?.();
    };
  };
}
