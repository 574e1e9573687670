/** Runs `work` once at a time. Requests that come meanwhile lead to one more run, which sees the latest state. */
export class LatestUpdate {
  readonly #work: () => Promise<void>;
  /** Whether it was ever requested. */
  hasRun = false;
  #isDue = false;
  #running: Promise<void> | undefined;

  /** `work` must not reject. */
  constructor(work: () => Promise<void>) {
    this.#work = work;
  }

  get isRunning(): boolean {
    return this.#running !== undefined;
  }

  /** Resolves when everything that was requested so far has run. */
  get idle(): Promise<void> {
    return this.#running ?? Promise.resolve();
  }

  request(): void {
    this.hasRun = true;
    this.#isDue = true;
    this.#running ??= this.#run();
  }

  async #run(): Promise<void> {
    while (this.#isDue) {
      this.#isDue = false;
      await this.#work();
    }
    this.#running = undefined;
  }
}
