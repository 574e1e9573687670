/** Keeps speech until the service has recognised it, so that it can be sent again over a new connection. */
export class SentAudio {
  #frames: Buffer[] = [];
  /** The position of the first byte that is kept. */
  #start = 0;
  #end = 0;

  get start(): number {
    return this.#start;
  }

  add(frame: Buffer): void {
    this.#frames.push(frame);
    this.#end += frame.length;
  }

  /** Forgets everything before the position. */
  settle(position: number): void {
    this.#frames = this.from(position);
    this.#start = Math.min(Math.max(position, this.#start), this.#end);
  }

  /** Returns what was sent from the position on. */
  from(position: number): Buffer[] {
    let at = this.#start;
    return this.#frames.flatMap((frame) => {
      const skipped = Math.max(0, position - at);
      at += frame.length;
      return skipped < frame.length ? [frame.subarray(skipped)] : [];
    });
  }
}
