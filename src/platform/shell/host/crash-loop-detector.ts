/** Detects a crash loop: more than three crashes within a minute. */
export class CrashLoopDetector {
  #times: number[] = [];

  isTooOften(now = Date.now()): boolean {
    this.#times = [...this.#times.filter((time) => time > now - 60_000), now];
    return this.#times.length > 3;
  }
}
