interface Waiter<Result> {
  resolve: (result: Result) => void;
  reject: (error: Error) => void;
  timer: NodeJS.Timeout;
}

type OperationId = string | number;

const defaultTimeoutMs = 30_000;

/** Operations that wait for the server's answer, by id. */
export class OperationAckTracker<Result = void> {
  readonly #waiters = new Map<OperationId, Waiter<Result>>();

  /** Rejects with the message if no answer comes in time. An earlier operation with the same id fails. */
  add(
    id: OperationId,
    timeoutMs = defaultTimeoutMs,
    message = `Operation ${id} timed out waiting for server ack`,
  ): Promise<Result> {
    this.reject(id, new Error(`Operation ${id} superseded by a new one`));
    const answer = new Promise<Result>((resolve, reject) => {
      const timer = this.#startTimer(id, timeoutMs, message);
      this.#waiters.set(id, { resolve, reject, timer });
    });
    // The caller may have stopped waiting.
    answer.catch(() => {});
    return answer;
  }

  /** Replaces the time-out of an operation that still waits. */
  extend(id: OperationId, timeoutMs: number, message: string): void {
    const waiter = this.#waiters.get(id);
    if (!waiter) return;
    clearTimeout(waiter.timer);
    waiter.timer = this.#startTimer(id, timeoutMs, message);
  }

  /** Returns whether an operation waited for this. */
  resolve(id: OperationId, result: Result): boolean {
    const waiter = this.#take(id);
    waiter?.resolve(result);
    return waiter !== undefined;
  }

  reject(id: OperationId, error: Error): boolean {
    const waiter = this.#take(id);
    waiter?.reject(error);
    return waiter !== undefined;
  }

  /** Fails every operation. */
  clear(error: Error): void {
    for (const id of this.#waiters.keys()) this.reject(id, error);
  }

  #startTimer(id: OperationId, timeoutMs: number, message: string): NodeJS.Timeout {
    return setTimeout(() => this.reject(id, new Error(message)), timeoutMs);
  }

  #take(id: OperationId): Waiter<Result> | undefined {
    const waiter = this.#waiters.get(id);
    this.#waiters.delete(id);
    clearTimeout(waiter?.timer);
    return waiter;
  }
}
