import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** Emits typed events on named channels. A handler that throws does not affect the others. */
export class EventBus<Events extends object> {
  readonly #channels = new Map<keyof Events, Emitter<never>>();
  readonly #log: CategoryLogger;

  constructor(log: CategoryLogger) {
    this.#log = log;
  }

  on<Channel extends keyof Events & string>(
    channel: Channel,
    handler: (payload: Events[Channel]) => void,
  ): Dispose {
    let emitter = this.#channels.get(channel);
    if (!emitter) {
      emitter = new Emitter((error) =>
        this.#log.error(`[EventBus] Handler error on channel "${channel}":`, {
          error: errorMessage(error),
        }),
      );
      this.#channels.set(channel, emitter);
    }
    return emitter.on(handler);
  }

  once<Channel extends keyof Events & string>(
    channel: Channel,
    handler: (payload: Events[Channel]) => void,
  ): Dispose {
    const stop = this.on(channel, (payload) => {
      stop();
      handler(payload);
    });
    return stop;
  }

  emit<Channel extends keyof Events & string>(channel: Channel, payload: Events[Channel]): void {
    this.#channels.get(channel)?.emit(payload as never);
  }

  /** Removes the handlers of one channel, or all. */
  removeAllListeners(channel?: keyof Events): void {
    if (channel === undefined) this.#channels.clear();
    else this.#channels.delete(channel);
  }
}
