/** The kinds of transition: a sign-in, an identity switch, and the publication of a migration. */
export type TransitionSlot = 'auth' | 'identity-switch' | 'identity-switch-runtime';

/** Identifies a transition. A later ticket in the same slot supersedes it. */
export interface TransitionTicket {
  readonly slot: TransitionSlot;
  readonly id: number;
}

/** Tracks the open identity transitions, at most one per slot. */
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

  /** Returns a guard that holds until the next transition begins, or null if one is open. */
  captureGuard(): (() => boolean) | null {
    const sequence = this.#sequence;
    return this.isAnyOpen ? null : () => this.#sequence === sequence;
  }
}
