import { expect, it } from 'vitest';
import { DeepLinkCallback } from './deep-link-callback.ts';

it('takes only the answer of the sign-in that waits, and only once', async () => {
  const deepLink = new DeepLinkCallback('app://sign-in');
  const answer = new URL('app://sign-in?state=right&code=1');
  expect(deepLink.handleDeeplinkCallback(answer)).toBe(false);

  const replaced = deepLink.open();
  const callback = deepLink.open();
  const { signal } = new AbortController();
  void replaced.receive('old', signal);
  const received = callback.receive('right', signal);
  replaced.close();
  expect(deepLink.handleDeeplinkCallback(new URL('app://sign-in?state=old&code=2'))).toBe(false);
  expect(deepLink.handleDeeplinkCallback(new URL('app://sign-in?code=2'))).toBe(false);
  expect(deepLink.handleDeeplinkCallback(answer)).toBe(true);
  expect((await received).url).toBe(answer);
  expect(deepLink.handleDeeplinkCallback(answer)).toBe(false);
});
