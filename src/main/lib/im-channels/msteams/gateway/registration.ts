import { randomUUID } from 'node:crypto';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { OperationAckTracker } from '#shared/async/operation-ack-tracker.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { RegisterError, RegisterResult } from './frames.ts';

interface Deps {
  log: CategoryLogger;
  report: (status: 'registered' | 'register_failed' | 'failed', detail?: string) => void;
}

/** Follows the registration of a bot for this computer. There is at most one at a time. */
export class Registration {
  readonly #deps: Deps;
  readonly #pending = new OperationAckTracker<RegisterResult>();
  /** Those who wait for the next registration. */
  readonly #begun: ((result: Promise<RegisterResult>) => void)[] = [];
  #current: { traceId: string; result: Promise<RegisterResult> } | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the trace id for the frame. */
  begin(timeoutMs: number): string {
    this.fail('Superseded by another registration');
    const traceId = randomUUID();
    const result = this.#pending.add(traceId, timeoutMs, 'Teams WS register timeout');
    this.#current = { traceId, result };
    for (const resolve of this.#begun.splice(0)) resolve(result);
    result.catch((error: unknown) => {
      if (this.#current?.traceId !== traceId) return;
      // The gateway has not answered in time.
      this.#current = undefined;
      this.#deps.report('failed', errorMessage(error));
    });
    return traceId;
  }

  acknowledge({ traceId, ok, registered, errors }: RegisterResult & { traceId: string }): void {
    const { log, report } = this.#deps;
    if (!this.#pending.resolve(traceId, { ok, registered, errors })) {
      log.debug('Teams WS register_ack with no matching pending register');
      return;
    }
    this.#current = undefined;
    if (ok) {
      log.info('Teams WS register_ack ok', { registered: registered.length });
      report('registered');
    } else {
      log.warn('Teams WS register_ack failed', { errors });
      const claimed = errors.some(({ errorCode }) => errorCode === 'BOT_ALREADY_CLAIMED');
      report('register_failed', claimed ? 'BOT_ALREADY_CLAIMED' : undefined);
    }
  }

  refuse({ traceId: received, message }: RegisterError): void {
    const { log, report } = this.#deps;
    const expected = this.#current?.traceId;
    if (!expected) {
      log.warn('Teams WS register_error with no pending register');
    } else if (received && received !== expected) {
      log.warn('Teams WS register_error traceId mismatch', { expected, received });
    } else {
      report('register_failed');
      this.fail(message || 'register_error');
    }
  }

  fail(message: string): void {
    const traceId = this.#current?.traceId;
    this.#current = undefined;
    if (traceId) this.#pending.reject(traceId, new Error(message));
  }

  /** Returns the result of the running registration or, without one, of the next. */
  async waitForResult(timeoutMs: number): Promise<RegisterResult> {
    if (this.#current) return this.#current.result;
    const begun = new Promise<Promise<RegisterResult>[]>((resolve) => {
      // A promise in a list is not awaited here.
      this.#begun.push((result) => resolve([result]));
    });
    try {
      const [result] = await withDeadline(timeoutMs, () => begun);
      return await result!;
    } catch (error) {
      if (!(error instanceof DeadlineError)) throw error;
      const message = 'Timed out waiting for register after credential update';
      throw new Error(message, { cause: error });
    }
  }
}
