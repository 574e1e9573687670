import { classifyNetworkError, collectErrorInfo } from '#main/lib/network/network-error.ts';
import { delay } from '#shared/async/abort.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import { CodedError } from '#shared/errors.ts';

/** Announces the next retry of a start. */
export interface RetryNotice {
  nextAttempt: number;
  maxAttempts: number;
  retryDelayMs: number;
}

export class InitializationRetryExhaustedError extends CodedError {
  readonly errorKey = 'runtime_initialization_retry_exhausted';
  readonly initializationAttempts: number;

  constructor(initializationAttempts: number, cause: unknown) {
    const message = 'Runtime initialization network retry exhausted';
    super('ENGINE_INITIALIZATION_FAILED', { message, cause });
    this.initializationAttempts = initializationAttempts;
  }
}

const maxAttempts = 4;

/** Retries transient network failures. Throws `InitializationRetryExhaustedError` after the last attempt. */
export async function retryInitialization<Result>(
  attempt: () => Promise<Result>,
  options: { signal: AbortSignal; onRetry?: (notice: RetryNotice) => void },
): Promise<Result> {
  for (let count = 1; ; count++) {
    try {
      return await attempt();
    } catch (error) {
      options.signal.throwIfAborted();
      if (!isRetryableInitializationError(error)) throw error;
      if (count === maxAttempts) throw new InitializationRetryExhaustedError(count, error);
      const retryDelayMs = backoffDelay(count - 1, { firstMs: 500 });
      options.onRetry?.({ nextAttempt: count + 1, maxAttempts, retryDelayMs });
      await delay(retryDelayMs, options.signal);
    }
  }
}

/** These codes mean that an open connection broke. `classifyNetworkError` covers failures to connect. */
const brokenConnections = new Set(['ECONNRESET', 'EPIPE', 'UND_ERR_SOCKET']);

export function isRetryableInitializationError(error: unknown): boolean {
  const { codes, names } = collectErrorInfo(error);
  if (names.includes('AbortError')) return false;
  if (codes.some((code) => brokenConnections.has(code.toUpperCase()))) return true;
  return classifyNetworkError(error).type !== 'unknown';
}
