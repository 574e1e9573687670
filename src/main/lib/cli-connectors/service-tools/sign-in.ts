import type { CommandLineTool } from '#shared/cli-connectors/command-line-tool.ts';

/** What the user has to do next: a code to scan, or a page to open. */
export type SignInStep = NonNullable<CommandLineTool['signIn']>;

/** Runs a whole sign-in, and presents each step for the user. Must end soon after the signal. */
export type RunSignIn = (present: (step: SignInStep) => void, signal: AbortSignal) => Promise<void>;

/** A sign-in that goes on while the user scans a code or opens a page. */
export class SignIn {
  /** Resolves when the user can do something, or when the sign-in has ended. */
  readonly presented: Promise<void>;
  readonly #cancellation = new AbortController();
  readonly #ended: Promise<void>;
  #step: SignInStep | undefined;
  #error: unknown;
  #isRunning = true;

  constructor(run: RunSignIn, onChanged: () => void) {
    const { signal } = this.#cancellation;
    let resolveFirst: (() => void) | undefined;
    const first = new Promise<void>((resolve) => (resolveFirst = resolve));
    const present = (step: SignInStep): void => {
      this.#step = step;
      resolveFirst?.();
      onChanged();
    };
    this.#ended = (async () => run(present, signal))()
      .catch((error: unknown) => {
        if (!signal.aborted) this.#error = error;
      })
      .finally(() => {
        this.#isRunning = false;
        onChanged();
      });
    this.presented = Promise.race([first, this.#ended]);
  }

  get isRunning(): boolean {
    return this.#isRunning;
  }

  get step(): SignInStep | undefined {
    return this.#step;
  }

  /** Says why the sign-in has failed. It is not set after a cancellation. */
  get error(): unknown {
    return this.#error;
  }

  /** Resolves when nothing of the sign-in runs any more. */
  async cancel(): Promise<void> {
    this.#cancellation.abort();
    await this.#ended;
  }
}
