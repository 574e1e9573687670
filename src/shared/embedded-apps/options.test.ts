import { expect, test } from 'vitest';
import { createAbortController } from './abort-controller.ts';
import {
  parseInitialHostContext,
  readInitialHostContext,
  withInitialHostContext,
} from './initial-host-context.ts';
import { parseRequestLimits, parseRequestOptions } from './options.ts';

const MiB = 2 ** 20;

test('refuses options that could change after they were checked', () => {
  const getter = Object.defineProperty({}, 'timeout', { get: () => 5, enumerable: true });
  for (const options of [getter, { [Symbol('timeout')]: 5 }, { retries: 1 }]) {
    expect(() => parseRequestOptions(options)).toThrow('Unknown or non-data option');
  }
  expect(() => parseRequestOptions([])).toThrow('Expected an options object');
  expect(() => parseRequestOptions({ signal: {} })).toThrow('Invalid abort signal');
  const hostile = new Proxy(
    {},
    {
      ownKeys: () => {
        throw new Error('no');
      },
    },
  );
  expect(() => parseRequestOptions(hostile)).toThrow('Unable to inspect options');
  expect(parseRequestOptions(undefined)).toEqual({ timeout: 60_000 });
  // Browsers would fire a longer timer at once.
  expect(() => parseRequestOptions({ timeout: 2 ** 31 })).toThrow('Invalid timeout');
});

test('keeps a reserve for control traffic within the request limits', () => {
  const limits = { maxRetainedMessageBytes: 16 * MiB };
  expect(parseRequestLimits(limits)).toMatchObject({ maxPendingSends: 256, ...limits });
  const reserve = 'Insufficient control resource reserve';
  const positive = 'Request limits must be positive safe integers';
  const faults: [object, string][] = [
    [{ maxRetainedMessageBytes: 16 * MiB - 1 }, reserve],
    [{ maxPendingSends: 31 }, reserve],
    [{ maxMessageBytes: Number.MAX_SAFE_INTEGER }, reserve],
    [{ maxIncomingRequests: 0 }, positive],
    [{ maxIncomingRequests: 1.5 }, positive],
  ];
  for (const [fault, message] of faults) expect(() => parseRequestLimits(fault)).toThrow(message);
});

test('passes the display hints to a document in its address', () => {
  const hints = {
    theme: 'dark',
    locale: 'zh-CN',
    platform: 'desktop',
    timeZone: 'Etc/GMT+8',
  } as const;
  const url = withInitialHostContext('https://app.example/view?a=1#/route', hints);
  expect(url).toMatch(/^https:\/\/app\.example\/view\?a=1#\/route&/);
  expect(readInitialHostContext(url)).toEqual(hints);
  const changed = withInitialHostContext(url, { theme: 'light' });
  expect(readInitialHostContext(changed)).toEqual({ theme: 'light' });
  expect(readInitialHostContext('https://app.example/view')).toEqual({});
  const faults = [
    { theme: 'Dark' },
    { locale: 'en US' },
    { locale: 'x'.repeat(129) },
    { font: 'x' },
    null,
  ];
  for (const fault of faults)
    expect(() => parseInitialHostContext(fault)).toThrow(/initial host context/);
});

test.each([
  ['the platform', globalThis.AbortController],
  ['its own signal', undefined],
])('an abort controller of %s aborts once', (_name, platform) => {
  const controller = createAbortController(platform);
  const { signal } = controller;
  const reasons: unknown[] = [];
  signal.onabort = () => reasons.push('replaced');
  signal.onabort = () => reasons.push(signal.reason);
  signal.addEventListener('abort', () => reasons.push(signal.aborted));
  signal.throwIfAborted();
  controller.abort('first');
  controller.abort('second');
  expect(reasons).toEqual(['first', true]);
  expect(() => signal.throwIfAborted()).toThrow('first');
});
