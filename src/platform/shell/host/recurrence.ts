/** Tells a mishap from a fault that comes back at once: more than three within a minute. */
export class Recurrence {
  #times: number[] = [];

  isTooOften(now = Date.now()): boolean {
    this.#times = [...this.#times.filter((time) => time > now - 60_000), now];
    return this.#times.length > 3;
  }
}
