import type { EngineFailureObservation } from '../failures/engine-failure.ts';
import type { ProcessExit } from '#main/lib/system/lifecycle/child-process.ts';

/** An engine's output closes a moment before its exit is seen. */
export const ACP_PROCESS_EXIT_OBSERVATION_MS = 1000;

export interface ProcessExitFailure extends ProcessExit {
  diagnosticMessage: string;
}

export function describeExit({ code, signal }: ProcessExit): ProcessExitFailure {
  const diagnosticMessage = `engine process exited unexpectedly (code=${code}, signal=${signal})`;
  return { code, signal, diagnosticMessage };
}

export function observeExit({ code, signal }: ProcessExit): EngineFailureObservation {
  const cause = new Error(describeExit({ code, signal }).diagnosticMessage);
  return { phase: 'process', protocol: 'process', cause, processExit: { code, signal } };
}

export interface ExitObservationResult {
  attribution: 'confirmed' | 'timeout' | 'interrupted';
  processExitFailure?: ProcessExitFailure;
  waitMs: number;
}

/** Waits a moment after an engine's output has closed, to learn whether the engine has exited. */
export class StdoutExitObservation {
  readonly runId: string;
  readonly completion: Promise<ExitObservationResult>;
  result: ExitObservationResult | null = null;
  #settle!: (attribution: ExitObservationResult['attribution'], exit?: ProcessExitFailure) => void;

  constructor(runId: string, abortSignal?: AbortSignal) {
    this.runId = runId;
    const startedAt = performance.now();
    this.completion = new Promise((resolve) => {
      const interrupt = (): void => this.#settle('interrupted');
      const timer = setTimeout(() => this.#settle('timeout'), ACP_PROCESS_EXIT_OBSERVATION_MS);
      this.#settle = (attribution, processExitFailure) => {
        clearTimeout(timer);
        abortSignal?.removeEventListener('abort', interrupt);
        const waitMs = Math.round(performance.now() - startedAt);
        resolve((this.result ??= { attribution, processExitFailure, waitMs }));
      };
      if (abortSignal?.aborted) interrupt();
      else abortSignal?.addEventListener('abort', interrupt, { once: true });
    });
  }

  confirm(exit: ProcessExitFailure): void {
    this.#settle('confirmed', exit);
  }
}
