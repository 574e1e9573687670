import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ModelFailure } from '#platform/agent-sdk/model/model-failure.ts';
import { decodeMainSessionFailure } from '../failures/main-session-failure.ts';
import {
  InitializationRetryExhaustedError,
  isRetryableInitializationError,
  retryInitialization,
} from './initialization.ts';

const refused = Object.assign(new Error('connect'), { code: 'ECONNREFUSED' });
const aborted = Object.assign(new Error('stop'), { name: 'AbortError', cause: refused });
const circular = new Error('outer');
circular.cause = new Error('inner', { cause: circular });

test.each([
  [refused, true, 'network'],
  [new Error('fetch failed', { cause: refused }), true, 'network'],
  [new ModelFailure('server-overloaded', 'Busy'), true, 'server-overloaded'],
  [new ModelFailure('authentication-required', 'Who?'), false, 'authentication-required'],
  [aborted, false, 'network'],
  [circular, false, 'unknown'],
])('%s: tried again %s, reported as %s', (error, isRetryable, kind) => {
  expect(isRetryableInitializationError(error)).toBe(isRetryable);
  expect(decodeMainSessionFailure(error, 'initialize').kind).toBe(kind);
});

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('gives up after some attempts, and at once when told to', async () => {
  const attempt = vi.fn<() => Promise<never>>().mockRejectedValue(refused);
  const { signal } = new AbortController();
  const failed = retryInitialization(attempt, { signal }).catch((error: unknown) => error);
  await vi.runAllTimersAsync();
  const error = await failed;
  expect(error).toBeInstanceOf(InitializationRetryExhaustedError);
  expect(error).toMatchObject({ initializationAttempts: 4, cause: refused });
  expect(attempt).toHaveBeenCalledTimes(4);
  expect(decodeMainSessionFailure(error, 'initialize')).toMatchObject({
    kind: 'network',
    source: { code: 'ECONNREFUSED', networkPhase: 'tcp_connect' },
  });

  const stop = new AbortController();
  const stopped = retryInitialization(attempt, {
    signal: stop.signal,
    onRetry: () => stop.abort(),
  });
  await expect(stopped).rejects.toThrow('aborted');
  expect(attempt).toHaveBeenCalledTimes(5);
});
