import type { Dispose } from '#shared/async/disposable.ts';

/** A guest as the budget sees it. */
export interface BudgetedGuest {
  id: string;
  windowId: number | null;
  presented: boolean;
  createdAt: number;
  lastPresentedAt: number;
  current(): boolean;
  /** Returns whether closing it now would lose something. */
  protected(): boolean;
  /** Returns whether it is about to be closed already. */
  pending(): boolean;
  /** Asks the guest's page to let it go. Returns false if that cannot be asked now. */
  requestSuspend(): boolean;
}

export const guestsPerWindow = 6;

/** Limits the guests of each window. Those that were out of sight for longest go first. */
export class WindowGuestBudgetService {
  readonly #sources = new Set<() => BudgetedGuest[]>();
  readonly #limit: number;
  #isPlanned = false;

  constructor(limit = guestsPerWindow) {
    this.#limit = limit;
  }

  addSource(list: () => BudgetedGuest[]): Dispose {
    this.#sources.add(list);
    return () => void this.#sources.delete(list);
  }

  /** Plans again soon, after guests were opened, shown or hidden. */
  reschedule(): void {
    if (this.#isPlanned) return;
    this.#isPlanned = true;
    queueMicrotask(() => {
      this.#isPlanned = false;
      this.#plan();
    });
  }

  #plan(): void {
    const guests = Array.from(this.#sources).flatMap((list) => list());
    const open = guests.filter((guest) => guest.current() && !guest.pending());
    for (const id of new Set(open.map(({ windowId }) => windowId))) {
      const ofWindow = open.filter(({ windowId }) => windowId === id);
      const idle = ofWindow
        .filter((guest) => !guest.presented && !guest.protected())
        .toSorted((a, b) => lastUse(a) - lastUse(b));
      const surplus = Math.max(0, ofWindow.length - this.#limit);
      for (const guest of idle.slice(0, surplus)) guest.requestSuspend();
    }
  }
}

function lastUse({ createdAt, lastPresentedAt }: BudgetedGuest): number {
  return Math.max(createdAt, lastPresentedAt);
}
