/** Collects text of any length in bounded memory by keeping only its beginning and its end. */
export class BoundedText {
  #start = '';
  #end = '';
  #dropped = 0;
  readonly #partLimit: number;

  constructor(partLimit = 500_000) {
    this.#partLimit = partLimit;
  }

  add(text: string): void {
    const partLimit = this.#partLimit;
    const free = partLimit - this.#start.length;
    this.#start += text.slice(0, free);
    this.#end += text.slice(free);
    // Trimming only at twice the limit avoids a copy for every small chunk.
    if (this.#end.length > 2 * partLimit) {
      this.#dropped += this.#end.length - partLimit;
      this.#end = this.#end.slice(-partLimit);
    }
  }

  toString(): string {
    if (this.#dropped === 0) return this.#start + this.#end;
    return `${this.#start}\n[${this.#dropped} characters left out]\n${this.#end}`;
  }
}
