import type { Dispose } from '#shared/async/disposable.ts';
import type { ReferralActivation } from '#shared/rewards/records.ts';

type Listener = (activation: ReferralActivation) => void;

const sources: Readonly<Record<string, ReferralActivation['source']>> = {
  '/share': 'share',
  '/shop-result': 'shop-result',
};

/** Passes on the links by which the pages of the referral programme bring the user back. */
export class ReferralLinks {
  readonly #getUserId: () => string | undefined;
  readonly #listeners = new Map<string, Set<Listener>>();
  #pending: { activation: ReferralActivation; userId: string | undefined } | undefined;

  constructor(getUserId: () => string | undefined) {
    this.#getUserId = getUserId;
  }

  /** Returns false for a link that is none of ours. One that nobody listens for waits, in place of an earlier one. */
  readonly activateReferral = (url: URL, scheme: string): boolean => {
    const source = Object.hasOwn(sources, url.pathname) ? sources[url.pathname] : undefined;
    const isOwn = url.protocol === `${scheme}:` && url.host === 'referral';
    if (!isOwn || !source || url.username || url.password) return false;
    const activation = { source, ecommerce: url.searchParams.get('variant') === 'ecommerce' };
    const userId = this.#getUserId();
    const listeners = userId === undefined ? undefined : this.#listeners.get(userId);
    // Several windows may listen. The link opens something in one of them only.
    const [listener] = listeners ?? [];
    if (listener) listener(activation);
    else this.#pending = { activation, userId };
    return true;
  };

  /** Calls the listener with the current user's links, also with the one that waits for them. */
  listen(listener: Listener): Dispose {
    const userId = this.#getUserId();
    if (userId === undefined) return () => {};
    const listeners = this.#listeners.get(userId) ?? new Set();
    this.#listeners.set(userId, listeners.add(listener));
    const pending = this.#pending;
    this.#pending = undefined;
    if (pending?.userId === userId) listener(pending.activation);
    return () => {
      listeners.delete(listener);
      if (listeners.size === 0) this.#listeners.delete(userId);
    };
  }
}
