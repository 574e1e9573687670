import type { ShellRequest } from '#platform/agent-sdk/tools/shell-command.ts';

/** Stops the time limits of all running commands while the host waits for the user. */
export class CommandPause {
  readonly #running = new Set<ShellRequest>();
  #end: (() => void) | undefined;
  #ended: Promise<void> | undefined;

  async run<Result>(request: ShellRequest, start: () => Promise<Result>): Promise<Result> {
    this.#running.add(request);
    this.#suspend(request);
    try {
      return await start();
    } finally {
      this.#running.delete(request);
    }
  }

  set(isPaused: boolean): void {
    if (isPaused === (this.#ended !== undefined)) return;
    this.#end?.();
    this.#end = undefined;
    this.#ended = isPaused ? new Promise((resolve) => (this.#end = resolve)) : undefined;
    for (const request of this.#running) this.#suspend(request);
  }

  #suspend({ suspendTimeLimit }: ShellRequest): void {
    const ended = this.#ended;
    if (ended) void suspendTimeLimit?.(() => ended);
  }
}
