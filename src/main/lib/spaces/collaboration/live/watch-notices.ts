import { randomUUID } from 'node:crypto';
import { CountedLease } from '#shared/async/counted-lease.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { mergeWatchInvalidation, type WatchNotice, type WatchScope } from '#shared/spaces/watch.ts';

type Change = Pick<WatchNotice, 'conversationIds'> & {
  scopes: readonly string[];
  fullRefresh?: boolean;
};

interface Options {
  contextId: string;
  /** Returns whether changes arrive by themselves. Without that, the pages read again every few seconds. */
  isLive: () => boolean;
  pollMs?: number;
}

const polledScopes: readonly WatchScope[] = ['messages', 'cards', 'status'];

/** Tells the pages of one context what they have to read again. */
export class WatchNotices {
  readonly #contextId: string;
  readonly #changed = new Emitter<Change>();
  readonly #followers: CountedLease;
  #timer: NodeJS.Timeout | undefined;

  constructor({ contextId, isLive, pollMs = 4000 }: Options) {
    this.#contextId = contextId;
    const poll = (): void => {
      if (!isLive()) this.notify({ scopes: polledScopes });
    };
    this.#followers = new CountedLease((isFollowed) => {
      clearInterval(this.#timer);
      if (isFollowed) this.#timer = setInterval(poll, pollMs).unref();
    });
  }

  notify(change: Change): void {
    this.#changed.emit(change);
  }

  /** Yields the notices for one page. What it has not read yet comes as one notice. */
  async *follow(signal?: AbortSignal): AsyncGenerator<WatchNotice, void> {
    const source = { contextId: this.#contextId, subscriptionId: randomUUID() };
    let revision = 0;
    let pending: WatchNotice | undefined;
    const release = this.#followers.acquire();
    const news = eventStream<void>(
      (listener) =>
        this.#changed.on(({ fullRefresh = false, ...change }) => {
          const isWaiting = pending !== undefined;
          const notice = { ...source, ...change, fullRefresh, revision: ++revision };
          pending = mergeWatchInvalidation(pending, notice);
          if (!isWaiting) listener();
        }),
      signal,
    );
    try {
      for await (const _change of news) {
        const notice: WatchNotice = pending!;
        pending = undefined;
        yield notice;
      }
    } finally {
      release();
    }
  }
}
