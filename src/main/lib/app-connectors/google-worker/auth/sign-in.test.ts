import { expect, test } from 'vitest';
import { errorMessage } from '#shared/errors.ts';
import { eventually } from '#test/eventually.ts';
import { standInAccount } from '../test/google-stand-in.ts';
import { startTestWorker } from '../test/worker-client.ts';
import { describeFetchErrorCause } from './token-endpoint.ts';

const redirectUri = 'http://127.0.0.1:9/callback';
const soon = () => Date.now() + 30_000;

/** Opens the sign-in page and returns what Google passes to the redirect URI. */
async function agree(authUrl: string) {
  const response = await fetch(authUrl, { redirect: 'manual' });
  const target = new URL(response.headers.get('location') ?? '');
  return Object.fromEntries(target.searchParams);
}

test('signs in with PKCE and hands the token over for storage', async () => {
  const { google, call, control } = await startTestWorker();
  await control('LOGOUT');
  await expect(call('gmail_list_labels')).rejects.toThrow('Not authenticated with Google');

  const replaced = await control('START_PKCE', { redirectUri });
  const { authUrl, state } = await control('START_PKCE', { redirectUri, scopes: ['a', 'b', 'c'] });
  expect(Object.fromEntries(new URL(authUrl).searchParams)).toMatchObject({
    response_type: 'code',
    client_id: 'own-client',
    scope: 'a b c',
    code_challenge_method: 'S256',
    access_type: 'offline',
    prompt: 'consent',
    state,
  });
  const callback = await agree(authUrl);
  const forged = await control('COMPLETE_PKCE', { ...callback, state: replaced.state });
  expect(forged.success).toBe(false);
  expect(await control('COMPLETE_PKCE', callback)).toEqual({
    success: true,
    account: standInAccount,
  });
  expect((await control('COMPLETE_PKCE', callback)).success).toBe(false);

  const snapshot = await control('EXPORT_AUTH_SNAPSHOT', { consume: true });
  expect(snapshot).toMatchObject({
    dirty: true,
    token: { refreshToken: 'refresh-1', scopes: ['openid'], account: standInAccount },
  });
  expect(await control('EXPORT_AUTH_SNAPSHOT')).toMatchObject({ dirty: false });
  expect(google.refreshes).toBe(0);
  await call('gmail_list_labels');
});

test('reports a refusal by the user, and a sign-in that was cancelled', async () => {
  const { control } = await startTestWorker();
  const { state } = await control('START_PKCE', { redirectUri });
  const refused = await control('COMPLETE_PKCE', { state, error: 'access_denied' });
  expect(refused).toMatchObject({
    success: false,
    error: expect.stringContaining('access_denied'),
  });
  const next = await control('START_PKCE', { redirectUri });
  await control('CANCEL_PKCE');
  expect(await control('COMPLETE_PKCE', { state: next.state, code: 'x' })).toMatchObject({
    success: false,
  });
});

test('refreshes an expired token once for concurrent calls', async () => {
  const { google, call, control, hydrate } = await startTestWorker();
  await hydrate({ expiresAt: soon() });
  await Promise.all([call('gmail_list_labels'), call('calendar_list_calendars')]);
  expect(google.refreshes).toBe(1);
  // The endpoint returned no refresh token, so the old one stays.
  expect(await control('EXPORT_AUTH_SNAPSHOT')).toMatchObject({
    dirty: true,
    token: { refreshToken: 'refresh-0', account: standInAccount },
  });
});

test('refreshes a token that Google no longer accepts, also once', async () => {
  const { google, call } = await startTestWorker();
  google.expireTokens();
  await Promise.all([call('gmail_list_labels'), call('drive_search'), call('gmail_search')]);
  expect(google.refreshes).toBe(1);
});

test('says that the user must sign in again after the grant was revoked', async () => {
  const { google, call, control, waits } = await startTestWorker();
  google.expireTokens();
  google.isGrantRevoked = true;
  await expect(call('gmail_search')).rejects.toThrow(
    /400 .*invalid_grant.*sign in to Google again/,
  );
  expect(waits).toEqual([]);
  expect(await control('GET_AUTH_STATE', { forceRefresh: true })).toMatchObject({
    signedIn: false,
  });
});

test('uses an expired token without a refresh token until Google refuses it', async () => {
  const { google, call, hydrate } = await startTestWorker();
  await hydrate({ expiresAt: 1, refreshToken: undefined });
  await call('gmail_list_labels');
  google.expireTokens();
  await expect(call('gmail_list_labels')).rejects.toThrow('401');
  expect(google.refreshes).toBe(0);
});

test('drops the result of a refresh that ends after the sign-out', async () => {
  const { google, call, control, hydrate } = await startTestWorker();
  await hydrate({ expiresAt: soon() });
  const held = google.holdRefresh();
  const outcome = call('gmail_list_labels').catch(errorMessage);
  await eventually(() => google.refreshes).toBe(1);
  await control('LOGOUT');
  held.resolve();
  expect(await outcome).toBe('Google auth runtime was cleared during token refresh');
  expect(await control('EXPORT_AUTH_SNAPSHOT')).toMatchObject({ token: null, dirty: true });
});

test.each([
  [new Error('x'), undefined],
  [new Error('x', { cause: 'text' }), undefined],
  [new Error('x', { cause: {} }), undefined],
  [
    new Error('x', {
      cause: Object.assign(new Error('getaddrinfo ENOTFOUND'), {
        hostname: 'oauth2.test',
        code: 'ENOTFOUND',
      }),
    }),
    'code=ENOTFOUND, hostname=oauth2.test, getaddrinfo ENOTFOUND',
  ],
])('describes the cause of %o', (error, expected) => {
  expect(describeFetchErrorCause(error)).toBe(expected);
});
