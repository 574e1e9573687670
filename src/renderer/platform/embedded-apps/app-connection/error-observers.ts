import { appError } from '#shared/embedded-apps/errors.ts';

export type ErrorObserver = (error: Error) => unknown;

/** Tells the connection's observers about errors. Their own failures are ignored. */
export class ErrorObservers {
  observer: ErrorObserver | undefined;
  diagnosticObserver: ErrorObserver | undefined;
  readonly listeners = new Set<ErrorObserver>();

  /** Returns a function that reports to the observers of this moment. */
  capture(): (error: Error) => void {
    const observers = [this.observer, ...this.listeners];
    return (error) => {
      for (const observe of [this.diagnosticObserver, ...observers]) {
        try {
          Promise.resolve(observe?.(error)).catch(() => undefined);
        } catch {
          // The next observer still has to learn of the error.
        }
      }
    };
  }

  report(error: Error): void {
    this.capture()(error);
  }

  /** Calls a listener and reports its failure. */
  call<Arguments extends unknown[]>(
    listener: (...values: Arguments) => unknown,
    ...values: Arguments
  ): void {
    const report = this.capture();
    const fail = (cause: unknown): void =>
      report(appError('ListenerError', 'SDK listener failed', { cause }));
    try {
      Promise.resolve(listener(...values)).catch(fail);
    } catch (error) {
      fail(error);
    }
  }

  clear(): void {
    this.observer = this.diagnosticObserver = undefined;
    this.listeners.clear();
  }
}
