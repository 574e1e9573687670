import { isConnectFailure } from '../network-error.ts';
import { NETWORK_RUNTIME_NO_REPLAY, type NetworkRequestInit } from '../request-options.ts';

type Input = string | URL | Request;

const safeMethods = new Set(['GET', 'HEAD', 'OPTIONS']);

/**
 * Returns whether a failed request may be retried on another route. Unsafe methods are retried only if no
 * connection was made.
 */
export function mayReplay(error: unknown, input: Input, init: NetworkRequestInit): boolean {
  const request = input instanceof Request ? input : undefined;
  if (init[NETWORK_RUNTIME_NO_REPLAY] || (init.signal ?? request?.signal)?.aborted) return false;
  if (init.body instanceof ReadableStream || request?.body) return false;
  const method = init.method ?? request?.method ?? 'GET';
  return isConnectFailure(error) || safeMethods.has(method.toUpperCase());
}
