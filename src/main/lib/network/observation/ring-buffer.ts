/** Keeps the latest records up to a fixed capacity. */
export class RingBuffer<Value> {
  readonly #slots: Value[] = [];
  readonly #capacity: number;
  #head = 0;

  constructor(capacity: number) {
    this.#capacity = Math.max(1, capacity);
  }

  push(value: Value): void {
    if (this.#slots.length < this.#capacity) {
      this.#slots.push(value);
      return;
    }
    this.#slots[this.#head] = value;
    this.#head = (this.#head + 1) % this.#capacity;
  }

  /** Returns the latest `count` records, oldest first. */
  values(count = this.#slots.length): Value[] {
    const inOrder = [...this.#slots.slice(this.#head), ...this.#slots.slice(0, this.#head)];
    return count > 0 ? inOrder.slice(-count) : [];
  }
}
