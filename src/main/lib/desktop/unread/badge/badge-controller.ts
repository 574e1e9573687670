type QueryPermission = (argument?: unknown) => Promise<boolean>;

/** Shows the number of unread tasks at the application's icon, if the system allows it. */
export class UnreadBadgeController {
  readonly #permission: QueryPermission;
  readonly #apply: (count: number) => void;
  #count = 0;
  /** Grows with each `clear`, so that an answer from before is ignored. */
  #epoch = 0;
  #flight: Promise<void> | undefined;

  constructor(permission: QueryPermission, apply: (count: number) => void) {
    this.#permission = permission;
    this.#apply = apply;
  }

  setCount(count: number): Promise<void> {
    this.#count = Number.isSafeInteger(count) && count > 0 ? count : 0;
    if (this.#count > 0) return this.refresh();
    this.clear();
    return Promise.resolve();
  }

  clear(): void {
    this.#count = 0;
    this.#epoch += 1;
    this.#flight = undefined;
    this.#apply(0);
  }

  /** Asks for the permission again. A count that changes meanwhile is applied when the answer arrives. */
  refresh(argument?: unknown): Promise<void> {
    if (this.#flight) return this.#flight;
    if (this.#count === 0) {
      this.#apply(0);
      return Promise.resolve();
    }
    const flight = this.#ask(this.#epoch, argument).finally(() => {
      if (this.#flight === flight) this.#flight = undefined;
    });
    this.#flight = flight;
    return flight;
  }

  async #ask(epoch: number, argument: unknown): Promise<void> {
    let isAllowed = false;
    try {
      isAllowed = await this.#permission(argument);
    } catch {
      // No answer means no permission.
    }
    if (epoch === this.#epoch) this.#apply(isAllowed ? this.#count : 0);
  }
}
