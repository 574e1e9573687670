import { longestTimerMs } from '#shared/async/deadline.ts';
import { isRecord } from '#shared/json.ts';
import { appError, isAppError } from './errors.ts';

const MEBIBYTE = 2 ** 20;
export const DEFAULT_REQUEST_TIMEOUT_MS = 60_000;

/** These many pending sends are kept free for answers, cancellations and the handshake. */
export const CONTROL_SEND_SLOTS = 16;

export interface RequestLimits {
  /** Requests that this end may have in flight. */
  maxOutgoingRequests: number;
  /** Requests of the other end that may be executing. */
  maxIncomingRequests: number;
  /** Messages that the transport has not accepted yet. */
  maxPendingSends: number;
  maxMessageBytes: number;
  /** The size of all data that the connection keeps at one time. */
  maxRetainedMessageBytes: number;
}

export const DEFAULT_REQUEST_LIMITS: Readonly<RequestLimits> = {
  maxOutgoingRequests: 128,
  maxIncomingRequests: 64,
  maxPendingSends: 256,
  maxMessageBytes: 8 * MEBIBYTE,
  maxRetainedMessageBytes: 32 * MEBIBYTE,
};

export interface RequestOptions {
  timeout?: number;
  signal?: AbortSignal;
}

/**
 * Returns the given data properties of an options object. Throws a `ConfigurationError` on any other key and on
 * accessors, whose value could change after it was checked.
 */
export function parseOptions(
  input: unknown,
  allowedKeys: readonly string[],
): Record<string, unknown> {
  if (input === undefined) return {};
  if (!isRecord(input)) throw appError('ConfigurationError', 'Expected an options object');
  try {
    const entries = Reflect.ownKeys(input).map((key): [string, unknown] => {
      const property = Object.getOwnPropertyDescriptor(input, key);
      if (
        typeof key !== 'string' ||
        !allowedKeys.includes(key) ||
        !property ||
        !('value' in property)
      ) {
        throw appError('ConfigurationError', 'Unknown or non-data option');
      }
      return [key, property.value];
    });
    return Object.fromEntries(entries);
  } catch (error) {
    if (isAppError(error, 'ConfigurationError')) throw error;
    throw appError('ConfigurationError', 'Unable to inspect options', { cause: error });
  }
}

/** Returns a time-out in milliseconds, or the default if it is absent. */
export function parseTimeout(value: unknown, defaultTimeout: number): number {
  if (value === undefined) return defaultTimeout;
  if (typeof value === 'number' && value > 0 && value <= longestTimerMs) return value;
  throw appError('ConfigurationError', 'Invalid timeout');
}

export function parseRequestOptions(
  input: unknown,
  defaultTimeout = DEFAULT_REQUEST_TIMEOUT_MS,
): { timeout: number; signal?: AbortSignal } {
  const { timeout, signal } = parseOptions(input, ['timeout', 'signal']);
  const parsed = { timeout: parseTimeout(timeout, defaultTimeout) };
  if (signal === undefined) return parsed;
  if (!isAbortSignal(signal)) throw appError('ConfigurationError', 'Invalid abort signal');
  return { ...parsed, signal };
}

function isAbortSignal(value: unknown): value is AbortSignal {
  try {
    return (
      isRecord(value) &&
      typeof value.aborted === 'boolean' &&
      typeof value.addEventListener === 'function' &&
      typeof value.removeEventListener === 'function'
    );
  } catch (error) {
    throw appError('ConfigurationError', 'Unable to inspect the abort signal', { cause: error });
  }
}

export function parseRequestLimits(input: unknown): RequestLimits {
  const given = parseOptions(input, Object.keys(DEFAULT_REQUEST_LIMITS));
  for (const value of Object.values(given)) {
    if (!Number.isSafeInteger(value) || (value as number) <= 0) {
      throw appError('ConfigurationError', 'Request limits must be positive safe integers');
    }
  }
  const limits: RequestLimits = { ...DEFAULT_REQUEST_LIMITS, ...given };
  const twoMessages = limits.maxMessageBytes * 2;
  const hasReserve =
    limits.maxPendingSends >= CONTROL_SEND_SLOTS * 2 &&
    Number.isSafeInteger(twoMessages) &&
    limits.maxRetainedMessageBytes >= twoMessages;
  if (!hasReserve) throw appError('ConfigurationError', 'Insufficient control resource reserve');
  return limits;
}
