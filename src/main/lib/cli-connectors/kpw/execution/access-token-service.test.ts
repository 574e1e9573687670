import { expect, it, onTestFinished, vi } from 'vitest';
import { KpwAccessTokenService } from './access-token-service.ts';
import { normalizeKpwAccessTokenResponse } from './credential-response.ts';

const identity = { identityKey: 'ann', epoch: 1 };

/** Answers with `tokens` in turn, and holds each request until it is released if `isHeld` is set. */
function createService(tokens: string[], { isHeld = false, lifetime = 3600 } = {}) {
  const requests: { forceRefresh: boolean }[] = [];
  const failures: string[] = [];
  const held: (() => void)[] = [];
  const service = new KpwAccessTokenService(
    {
      async fetchAccessToken({ forceRefresh }) {
        requests.push({ forceRefresh });
        const access_token = tokens[Math.min(requests.length, tokens.length) - 1];
        if (isHeld) await new Promise<void>((resolve) => held.push(resolve));
        return { access_token, expires_in: lifetime, corpId: 'acme' };
      },
    },
    { onCredentialUnavailable: (code) => failures.push(code) },
  );
  onTestFinished(() => service.invalidate());
  return { service, requests, failures, release: () => held.shift()?.() };
}

it('shares a request, from which one caller can withdraw', async () => {
  const { service, requests, release } = createService(['a', 'b'], { isHeld: true });
  const withdrawal = new AbortController();
  const first = service.ensureToken(identity, { signal: withdrawal.signal });
  const second = service.ensureToken(identity);
  const forced = service.ensureToken(identity, { forceRefresh: true });
  withdrawal.abort();
  await expect(first).rejects.toMatchObject({ code: 'KPW_TOKEN_FETCH_ABORTED' });
  release();
  expect(await second).toMatchObject({ accessToken: 'a', identityKey: 'ann', corpId: 'acme' });
  await vi.waitFor(() => expect(requests).toHaveLength(2));
  release();
  expect(await forced).toMatchObject({ accessToken: 'b' });
  expect(requests).toEqual([{ forceRefresh: false }, { forceRefresh: true }]);
});

it('does not use a refused token again', async () => {
  const { service, requests, failures } = createService(['a', 'a', 'b']);
  const reject = (token: string) =>
    service.markAccessTokenRejected(identity, token, 'KPW_TOKEN_REJECTED');
  await service.ensureToken(identity);
  reject('another');
  expect(service.getSnapshot().status).toBe('ready');
  reject('a');
  expect(service.getSnapshot()).toMatchObject({
    status: 'idle',
    lastErrorCode: 'KPW_TOKEN_REJECTED',
  });
  for (let attempt = 0; attempt < 2; attempt++) {
    await expect(service.ensureToken(identity)).rejects.toMatchObject({
      code: 'KPW_TOKEN_NOT_ROTATED',
    });
  }
  expect([requests.length, failures]).toEqual([2, ['KPW_TOKEN_NOT_ROTATED']]);
  expect(await service.ensureToken(identity, { forceRefresh: true })).toMatchObject({
    accessToken: 'b',
  });
  const other = { ...identity, epoch: 2 };
  await expect(service.ensureToken(other)).rejects.toMatchObject({ code: 'KPW_IDENTITY_CHANGED' });
});

it('replaces a token before it expires, and refuses one that expires at once', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { service, requests } = createService(['a', 'b']);
  await service.ensureToken(identity);
  await vi.advanceTimersByTimeAsync(54 * 60_000);
  expect(requests).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(2 * 60_000);
  expect(requests).toHaveLength(2);
  expect(await service.ensureToken(identity)).toMatchObject({ accessToken: 'b' });

  const brief = createService(['a'], { lifetime: 59 });
  await expect(brief.service.ensureToken(identity)).rejects.toMatchObject({
    code: 'KPW_TOKEN_TTL_TOO_SHORT',
  });
  expect(brief.service.getSnapshot().status).toBe('failed');
  expect(brief.failures).toEqual(['KPW_TOKEN_TTL_TOO_SHORT']);
});

it('reports only the first of several failures in a row', async () => {
  const { service, failures } = createService(['', '', 'a', '']);
  const refresh = () => service.ensureToken(identity, { forceRefresh: true }).catch(() => {});
  await refresh();
  await refresh();
  expect(failures).toHaveLength(1);
  await refresh();
  await refresh();
  expect(failures).toHaveLength(2);
});

it('drops what arrives for an identity that has left', async () => {
  const { service, release, failures } = createService(['a'], { isHeld: true });
  const request = service.ensureToken(identity);
  service.completeIdentityTransition({ identityKey: 'bob', epoch: 1 });
  release();
  await expect(request).rejects.toMatchObject({ code: 'KPW_IDENTITY_CHANGED' });
  expect(service.getSnapshot()).toMatchObject({ status: 'idle', identityKey: 'bob' });
  expect(failures).toEqual([]);
});

const receivedAtMs = 1_700_000_000_000;
const item = {
  integration_key: 'tamblo',
  status: 'success',
  credentials: { access_token: 'a', expires_at: '2023-11-15T00:00:00Z' },
};

it.each([
  [{ items: [{ integration_key: 'mail' }, item] }, null, Date.parse('2023-11-15T00:00:00Z')],
  [{ accessToken: 'a', expiresAt: 1_700_000_060, corpId: 'acme' }, 'acme', 1_700_000_060_000],
  [{ access_token: 'a', expireIn: 60, corpId: 'acme' }, 'acme', 1_700_000_060_000],
])('reads the credential %j', (response, corpId, expiresAtMs) => {
  const options = { receivedAtMs, expectedCorpId: 'acme' };
  expect(normalizeKpwAccessTokenResponse(response, options)).toEqual({
    accessToken: 'a',
    corpId,
    issuedAtMs: receivedAtMs,
    expiresAtMs,
  });
});

it.each([
  { items: [item, item] },
  { items: [{ ...item, status: 'failed' }] },
  { items: [{ ...item, credentials: { access_token: 'a', expires_at: receivedAtMs } }] },
  { access_token: 'a', expires_in: 60 },
  { access_token: 'a', expires_in: 0, corpId: 'acme' },
  { access_token: 'a', expires_in: 1.5, corpId: 'acme' },
  { access_token: ' ', expires_in: 60, corpId: 'acme' },
  { access_token: 'a', accessToken: 'b', expires_in: 60, corpId: 'acme' },
  { access_token: 'a', expires_in: 60, corpId: 'another' },
  'a',
])('refuses the credential %j', (response) => {
  expect(() =>
    normalizeKpwAccessTokenResponse(response, { receivedAtMs, expectedCorpId: 'acme' }),
  ).toThrow('without a valid credential');
});
