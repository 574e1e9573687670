import { delay } from '#shared/async/abort.ts';
import type { RuntimeEndpoint } from '../server/types.ts';
import type { LocalInferenceHealth } from './types.ts';

const pollIntervalMs = 250;
/** A large model on a slow disk takes minutes to load. */
const defaultTimeoutMs = 10 * 60_000;

export type HealthCheck = (
  endpoint: RuntimeEndpoint,
  signal: AbortSignal,
) => Promise<LocalInferenceHealth>;

/** Creates a check that waits until the server has loaded its model. */
export function createHealthCheck(options: {
  fetch: typeof globalThis.fetch;
  timeoutMs?: number;
  now?: () => number;
}): HealthCheck {
  const { fetch, timeoutMs = defaultTimeoutMs, now = Date.now } = options;
  return async ({ url, apiKey }, outer) => {
    const deadline = new AbortController();
    const timer = setTimeout(() => {
      deadline.abort(new Error(`Health check timed out after ${timeoutMs} ms`));
    }, timeoutMs);
    const signal = AbortSignal.any([outer, deadline.signal]);
    try {
      while (!(await isHealthy(`${url}/health`, apiKey, fetch, signal))) {
        await delay(pollIntervalMs, signal);
      }
      return { service: { status: 'passed', checkedAt: now() } };
    } finally {
      clearTimeout(timer);
    }
  };
}

async function isHealthy(
  url: string,
  apiKey: string,
  fetch: typeof globalThis.fetch,
  signal: AbortSignal,
): Promise<boolean> {
  try {
    const headers = { authorization: `Bearer ${apiKey}` };
    const response = await fetch(url, { headers, signal, redirect: 'error' });
    await response.body?.cancel();
    return response.ok;
  } catch {
    // The server does not listen yet. If it has ended, its status ends the start.
    signal.throwIfAborted();
    return false;
  }
}
