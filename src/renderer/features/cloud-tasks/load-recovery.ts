import { errorMessage } from '#shared/errors.ts';
import { readRpcErrorDetails } from '#renderer/platform/rpc/error-classifiers.ts';

/** The pauses before a task that failed to load is read again. */
export const cloudTaskReadRetryDelays = [1000, 3000, 10_000];

const transientErrors: unknown[] = [
  'CONNECTION_TIMEOUT',
  'IDENTITY_NOT_READY',
  'NETWORK_UNAVAILABLE',
  'PROXY_UNAVAILABLE',
  'RATE_LIMITED',
];

export function canRecoverCloudTaskLoad(error: unknown): boolean {
  return transientErrors.includes(
    readRpcErrorDetails(error)?.cloudErrorCode ?? errorMessage(error),
  );
}

interface Deps {
  /** Returns whether the task is still wanted. */
  isCurrent: () => boolean;
  retry: () => void;
}

/** Loads a task again after transient failures, a few times. */
export class CloudTaskLoadRecovery {
  readonly #deps: Deps;
  #retries = 0;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns whether the task will be loaded again. */
  schedule(error: unknown): boolean {
    this.cancel();
    const delay = cloudTaskReadRetryDelays[this.#retries];
    if (delay === undefined || !this.#deps.isCurrent() || !canRecoverCloudTaskLoad(error)) {
      return false;
    }
    this.#retries += 1;
    this.#timer = setTimeout(() => {
      if (this.#deps.isCurrent()) this.#deps.retry();
    }, delay);
    return true;
  }

  cancel(): void {
    clearTimeout(this.#timer);
  }

  reset(): void {
    this.cancel();
    this.#retries = 0;
  }
}
