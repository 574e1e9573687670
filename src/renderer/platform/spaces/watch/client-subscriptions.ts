import {
  CollaborationClientError,
  toCollaborationCommandError,
} from './collaboration-client-error.ts';
import type { WatchObserver, WatchSubscription } from './watch-transport.ts';

/** The subscriptions of a watch client that belong to no watch. */
export class ClientSubscriptions {
  readonly #limit: number;
  readonly #open = new Set<WatchSubscription>();

  constructor(limit: number) {
    this.#limit = limit;
  }

  /** Starts a subscription. No call reaches the observer after it has ended. */
  open<Item>(
    start: (observer: Required<WatchObserver<Item>>) => WatchSubscription,
    observer: WatchObserver<Item>,
  ): WatchSubscription {
    if (this.#open.size >= this.#limit) throw new CollaborationClientError('BACKPRESSURE');
    let inner: WatchSubscription | undefined;
    const handle: WatchSubscription = {
      unsubscribe: () => {
        if (this.#open.delete(handle)) inner?.unsubscribe();
      },
    };
    this.#open.add(handle);
    const isLive = (): boolean => this.#open.has(handle);
    const end = (tell: () => void): void => {
      if (!isLive()) return;
      handle.unsubscribe();
      attempt(tell);
    };
    const fail = (error: unknown): void => end(() => observer.error(error));
    try {
      inner = start({
        next(item) {
          if (!isLive()) return;
          try {
            observer.next(item);
          } catch (error) {
            fail(error);
          }
        },
        error: fail,
        complete: () => end(() => observer.complete?.()),
      });
    } catch (error) {
      handle.unsubscribe();
      throw toCollaborationCommandError(error);
    }
    if (!isLive()) inner.unsubscribe();
    return handle;
  }

  dispose(): void {
    for (const subscription of this.#open) subscription.unsubscribe();
  }
}

function attempt(call: () => void): void {
  try {
    call();
  } catch {
    // An observer that fails here has heard the last of its subscription.
  }
}
