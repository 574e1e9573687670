import type { AsyncDispose, Dispose } from '#shared/async/disposable.ts';

interface AdmissionDeps {
  /** Whether the signed-in account may move old data. */
  isEnabled: () => boolean;
  /** Whether an earlier migration was interrupted and needs to be completed or cleaned up. */
  mustContinue: () => boolean;
  /** Offers the migration to the pages. Returns the function that withdraws it. */
  start: () => Promise<AsyncDispose>;
  onError: (error: unknown) => void;
}

/** Offers the migration for as long as it is admitted. It never stops the rest of the application from starting. */
export class SelectiveMigrationAdmissionService {
  readonly #deps: AdmissionDeps;
  #withdraw: AsyncDispose | undefined;
  #isDisposed = false;
  /** Changes follow one another, each with the answers of its own time. */
  #settled: Promise<void> = Promise.resolve();

  constructor(deps: AdmissionDeps) {
    this.#deps = deps;
  }

  /** Evaluates the admission again, now and whenever `onChanged` calls. */
  follow(onChanged: (listener: () => void) => Dispose): Dispose {
    void this.evaluate();
    return onChanged(() => void this.evaluate());
  }

  /** Resolves when the migration is offered or withdrawn accordingly. Never rejects. */
  evaluate(): Promise<void> {
    this.#settled = this.#settled.then(() => this.#apply()).catch(this.#deps.onError);
    return this.#settled;
  }

  async dispose(): Promise<void> {
    this.#isDisposed = true;
    await this.evaluate();
  }

  async #apply(): Promise<void> {
    const { isEnabled, mustContinue, start } = this.#deps;
    const isAdmitted = !this.#isDisposed && (isEnabled() || mustContinue());
    if (isAdmitted) {
      this.#withdraw ??= await start();
      return;
    }
    const withdraw = this.#withdraw;
    this.#withdraw = undefined;
    await withdraw?.();
  }
}
