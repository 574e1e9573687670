import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  getInitializationNetworkFailureSummary,
  resolveInitializationNetworkErrorKey,
} from './initialization-failure.ts';
import { InitializationRetryExhaustedError, retryInitialization } from './initialization.ts';

const refused = Object.assign(new Error('connect'), { code: 'ECONNREFUSED' });

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('gives up after some attempts, and at once when told to or when the network is well', async () => {
  const attempt = vi.fn<() => Promise<never>>().mockRejectedValue(refused);
  const { signal } = new AbortController();
  const failed = retryInitialization(attempt, { signal }).catch((error: unknown) => error);
  await vi.runAllTimersAsync();
  const error = await failed;
  expect(error).toBeInstanceOf(InitializationRetryExhaustedError);
  expect(error).toMatchObject({ initializationAttempts: 4, cause: refused });
  expect(attempt).toHaveBeenCalledTimes(4);

  const stop = new AbortController();
  const stopped = retryInitialization(attempt, {
    signal: stop.signal,
    onRetry: () => stop.abort(),
  });
  await expect(stopped).rejects.toThrow('aborted');
  expect(attempt).toHaveBeenCalledTimes(5);

  const aborted = Object.assign(new Error('stop'), { name: 'AbortError', cause: refused });
  attempt.mockRejectedValue(aborted);
  await expect(retryInitialization(attempt, { signal })).rejects.toBe(aborted);
  expect(attempt).toHaveBeenCalledTimes(6);
});

test.each([
  [
    {
      networkFailure: { schemaVersion: 1, phase: 'connect', routeKind: 'proxy', attemptCount: -1 },
    },
    { phase: 'connect', routeKind: 'proxy' },
    undefined,
  ],
  [
    {
      networkFailure: {
        schemaVersion: 1,
        phase: 'connect',
        routeKind: 'loopback-proxy',
        transportCode: 'ECONNREFUSED',
      },
    },
    { transportCode: 'ECONNREFUSED' },
    'initialization-proxy',
  ],
  [{ networkFailure: { schemaVersion: 1, phase: 'moon' } }, undefined, undefined],
])('reads what a service says of the network: %o', (details, summary, key) => {
  const error = new Error('outer', { cause: { result: { details } } });
  const read = getInitializationNetworkFailureSummary(error);
  expect({ read }).toMatchObject({ read: summary });
  expect(resolveInitializationNetworkErrorKey(read)).toBe(key);
});

test.each([
  [new Error('Network attempt failed at  SSL'), 'tls', undefined],
  [Object.assign(new Error('resolve'), { code: 'ENOTFOUND' }), 'dns', 'initialization-dns'],
  [Object.assign(new Error('late'), { code: 'ETIMEDOUT' }), 'timeout', 'initialization-timeout'],
])('reads %s as %s', (error, phase, key) => {
  const summary = getInitializationNetworkFailureSummary(new Error('outer', { cause: error }));
  expect(summary).toMatchObject({ phase, routeKind: 'unknown' });
  expect(resolveInitializationNetworkErrorKey(summary)).toBe(key);
});
