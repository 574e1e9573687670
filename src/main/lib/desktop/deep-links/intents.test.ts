import { deflateRawSync } from 'node:zlib';
import { describe, expect, it } from 'vitest';
import { parseAppLaunchParameters } from './app-launch.ts';
import { createLoginIntentStore } from './login-intent.ts';

describe('a link that opens an app', () => {
  const launch = { appId: 'com.example.app', skills: ['写作'], viewInput: { page: 1 } };
  const encode = (text: string): string => `v1.${deflateRawSync(text).toString('base64url')}`;

  it('carries the same record packed and in plain fields', () => {
    const packed = new URLSearchParams({ payload: encode(JSON.stringify(launch)) });
    const plain = new URLSearchParams({
      appId: launch.appId,
      skills: '["写作"]',
      viewInput: '{"page":1}',
    });
    expect([packed, plain].map(parseAppLaunchParameters)).toEqual([launch, launch]);
  });

  it.each([
    ['a second field', { payload: encode('{}'), appId: 'a' }, 'Launch payload cannot be mixed'],
    ['nothing', { payload: 'v1.' }, 'Invalid launch payload'],
    ['stray bits', { payload: 'v1.AB' }, 'Invalid base64url'],
    ['a bomb', { payload: encode(`"${'a'.repeat(1_000_000)}"`) }, 'larger than'],
    ['an unknown field', { appId: 'a', command: 'rm' }, 'Unrecognized key'],
    ['text for a list', { appId: 'a', skills: 'x' }, 'not valid JSON'],
  ])('is refused with %s', (_name, parameters, problem) => {
    const search = new URLSearchParams(parameters as unknown as Record<string, string>);
    expect(() => parseAppLaunchParameters(search)).toThrow(problem);
  });
});

it('keeps a sign-in request until the page takes it, but not for long', () => {
  let time = 0;
  let isSignedIn = false;
  let announced = 0;
  const store = createLoginIntentStore({
    now: () => time,
    ttlMs: 1000,
    throttleMs: 100,
    completionTtlMs: 500,
    isAuthenticated: () => isSignedIn,
    notifyRenderers: () => (announced += 1),
  });
  const request = (source = 'web'): string => store.requestAutoLogin({ source });
  expect([request(), request('other'), announced]).toEqual(['accepted', 'throttled', 1]);
  time = 1000;
  const intent = { source: 'web', edition: 'personal', requestedAt: 0 };
  expect([store.consumePendingAutoLogin(), store.consumePendingAutoLogin()]).toEqual([
    intent,
    null,
  ]);
  time = 1500;
  expect([store.consumeAutoLoginCompletion(), store.consumeAutoLoginCompletion()]).toEqual([
    true,
    false,
  ]);
  request();
  time = 2501;
  expect([store.consumePendingAutoLogin(), store.consumeAutoLoginCompletion()]).toEqual([
    null,
    false,
  ]);
  request();
  isSignedIn = true;
  expect([request(), store.consumePendingAutoLogin()]).toEqual(['already-authenticated', null]);
});
