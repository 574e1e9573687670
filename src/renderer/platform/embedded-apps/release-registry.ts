type Release = () => Promise<void>;

/** Remembers what has to be released, until each release has succeeded. */
export class StandardAppReleaseRegistry {
  readonly #releases = new Set<Release>();
  #releasing: Promise<void> | undefined;

  /** Returns a function that runs the release. After a failure the next call tries again. */
  register(release: Release): Release {
    let running: Promise<void> | undefined;
    const run: Release = () => {
      if (running) return running;
      const attempt = release().then(
        () => void this.#releases.delete(run),
        (error: unknown) => {
          running = undefined;
          throw error;
        },
      );
      running = attempt;
      return attempt;
    };
    this.#releases.add(run);
    return run;
  }

  /** Releases everything, also what is registered meanwhile. Throws the first failure. */
  release(): Promise<void> {
    this.#releasing ??= this.#releaseAll().finally(() => (this.#releasing = undefined));
    return this.#releasing;
  }

  async #releaseAll(): Promise<void> {
    while (this.#releases.size > 0) {
      const results = await Promise.allSettled([...this.#releases].map((release) => release()));
      const failed = results.find(({ status }) => status === 'rejected');
      if (failed) throw (failed as PromiseRejectedResult).reason;
    }
  }
}
