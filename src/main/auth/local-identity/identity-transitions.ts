/** What is under way: somebody signs in, changes to another of their identities, or moves old data into one. */
export type TransitionSlot = 'auth' | 'identity-switch' | 'identity-switch-runtime';

/** Whoever holds it does the changing, until a later one in the same slot takes over. */
export interface TransitionTicket {
  readonly slot: TransitionSlot;
  readonly id: number;
}

/** Keeps changes of the identity apart. */
export class IdentityTransitions {
  readonly #open = new Map<TransitionSlot, TransitionTicket>();
  #sequence = 0;

  get isAnyOpen(): boolean {
    return this.#open.size > 0;
  }

  isOpen(slot: TransitionSlot): boolean {
    return this.#open.has(slot);
  }

  begin(slot: TransitionSlot): TransitionTicket {
    this.#sequence += 1;
    const ticket = Object.freeze({ slot, id: this.#sequence });
    this.#open.set(slot, ticket);
    return ticket;
  }

  isCurrent(ticket: TransitionTicket): boolean {
    return this.#open.get(ticket.slot) === ticket;
  }

  finish(ticket: TransitionTicket): void {
    if (this.isCurrent(ticket)) this.#open.delete(ticket.slot);
  }

  /** True for as long as no change has begun since. Null while one is under way. */
  captureGuard(): (() => boolean) | null {
    const sequence = this.#sequence;
    return this.isAnyOpen ? null : () => this.#sequence === sequence;
  }
}
