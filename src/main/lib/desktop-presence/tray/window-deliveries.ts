import type { Sender, ShellWindow } from '#platform/shell/api.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';

interface Delivery {
  scope: LocalIdentityScope | undefined;
  deliver: (window: ShellWindow) => void;
}

/** Holds what a page should open until it listens. Each page keeps only the latest. */
export class WindowDeliveries {
  readonly #pending = new Map<number, Delivery>();
  readonly #ready = new Map<number, Sender>();

  deliver(window: ShellWindow, delivery: Delivery): void {
    if (this.#ready.get(window.page.id)?.isCurrent) delivery.deliver(window);
    else this.#pending.set(window.page.id, delivery);
  }

  /** Releases what the page waits for. A delivery for another identity is dropped. */
  markReady(document: Sender, scope: LocalIdentityScope): void {
    const { id } = document.page;
    if (!this.#ready.has(id)) document.window.onClosed(() => void this.#ready.delete(id));
    this.#ready.set(id, document);
    const delivery = this.#pending.get(id);
    this.#pending.delete(id);
    if (!delivery || (delivery.scope && !isSameIdentityScope(delivery.scope, scope))) return;
    delivery.deliver(document.window);
  }

  clear(): void {
    this.#pending.clear();
  }

  /** Also waits for each page to report again, which it does once it shows another identity. */
  reset(): void {
    this.#pending.clear();
    this.#ready.clear();
  }
}
