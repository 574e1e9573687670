interface Waiter<Result> {
  resolve: (result: Result) => void;
  reject: (error: Error) => void;
  timer: NodeJS.Timeout;
}

/** Commands that wait for their acknowledgement, by trace id. */
export class PendingCommands<Result> {
  readonly #waiters = new Map<string, Waiter<Result>>();

  get size(): number {
    return this.#waiters.size;
  }

  /** Rejects with the message if no acknowledgement comes in time. */
  wait(traceId: string, timeoutMs: number, message: string): Promise<Result> {
    return new Promise((resolve, reject) => {
      const timer = this.#startTimer(traceId, timeoutMs, message);
      this.#waiters.set(traceId, { resolve, reject, timer });
    });
  }

  /** Replaces the time-out of a command that still waits. */
  extend(traceId: string, timeoutMs: number, message: string): void {
    const waiter = this.#waiters.get(traceId);
    if (!waiter) return;
    clearTimeout(waiter.timer);
    waiter.timer = this.#startTimer(traceId, timeoutMs, message);
  }

  /** Returns whether a command waited for this. */
  resolve(traceId: string, result: Result): boolean {
    const waiter = this.#take(traceId);
    waiter?.resolve(result);
    return waiter !== undefined;
  }

  reject(traceId: string, error: Error): void {
    this.#take(traceId)?.reject(error);
  }

  rejectAll(message: string): void {
    for (const traceId of this.#waiters.keys()) this.reject(traceId, new Error(message));
  }

  #startTimer(traceId: string, timeoutMs: number, message: string): NodeJS.Timeout {
    return setTimeout(() => this.reject(traceId, new Error(message)), timeoutMs);
  }

  #take(traceId: string): Waiter<Result> | undefined {
    const waiter = this.#waiters.get(traceId);
    this.#waiters.delete(traceId);
    clearTimeout(waiter?.timer);
    return waiter;
  }
}
