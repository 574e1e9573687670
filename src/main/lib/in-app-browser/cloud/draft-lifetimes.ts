import type { Page } from '#platform/shell/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';

/** The main process's end of the port with which a page keeps the source of its draft alive. */
export interface DraftLifetimePort {
  start(): void;
  postMessage(message: 'ready'): void;
  onClosed(listener: () => void): void;
  /** Closes the port of a lifetime that was refused. */
  reject(): void;
}

interface Lifetime {
  requestId: string;
  port: DraftLifetimePort;
  current: () => boolean;
}

type SenderPage = Pick<Page, 'id' | 'onUnloaded' | 'onCrashed'>;

/** Cancels the source of a cloud draft when the page that opened it closes its port. */
export class CloudDraftLifetimes {
  readonly #senders = new Map<number, { lifetimes: Map<number, Lifetime>; disposals: Dispose[] }>();

  /** Throws if the page already has a lifetime for the source. */
  registerCloudDraftLifetime(
    sender: SenderPage,
    requestId: string,
    sourceSequence: number,
    port: DraftLifetimePort,
    isTrusted: () => boolean,
    cancel: () => void,
  ): void {
    if (this.#senders.get(sender.id)?.lifetimes.has(sourceSequence)) {
      throw new CodedError('BROWSER_DRAFT_LIFETIME_EXISTS', {
        message: 'Cloud draft lifetime already exists',
      });
    }
    const lifetime = { requestId, port, current: isTrusted };
    this.#lifetimesOf(sender).set(sourceSequence, lifetime);
    try {
      port.onClosed(() => {
        if (this.#remove(sender, sourceSequence, lifetime) && isTrusted()) cancel();
      });
      port.start();
      port.postMessage('ready');
    } catch (error) {
      this.#remove(sender, sourceSequence, lifetime);
      port.reject();
      throw error;
    }
  }

  #lifetimesOf(sender: SenderPage): Map<number, Lifetime> {
    const existing = this.#senders.get(sender.id);
    if (existing) return existing.lifetimes;
    const lifetimes = new Map<number, Lifetime>();
    const clear = (): void => this.#forget(sender);
    const disposals = [sender.onUnloaded(clear), sender.onCrashed(clear)];
    this.#senders.set(sender.id, { lifetimes, disposals });
    return lifetimes;
  }

  /** Returns false if the entry is no longer the stored one. */
  #remove(sender: SenderPage, sourceSequence: number, lifetime: Lifetime): boolean {
    const lifetimes = this.#senders.get(sender.id)?.lifetimes;
    if (lifetimes?.get(sourceSequence) !== lifetime) return false;
    lifetimes.delete(sourceSequence);
    if (lifetimes.size === 0) this.#forget(sender);
    return true;
  }

  #forget(sender: SenderPage): void {
    disposeAll(this.#senders.get(sender.id)?.disposals ?? []);
    this.#senders.delete(sender.id);
  }
}
