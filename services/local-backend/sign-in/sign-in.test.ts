import * as oauth from 'oauth4webapi';
import { beforeAll, afterAll, describe, expect, test } from 'vitest';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { startTestBackend, type TestBackend } from '../test-backend.ts';

const client = { client_id: 'nuvikwork-desktop-app' };
const redirectUri = 'http://127.0.0.1:50505/oauth/callback';

let backend: TestBackend;
let server: oauth.AuthorizationServer;
const options = () => ({ [oauth.customFetch]: backend.fetch as typeof fetch });

beforeAll(async () => {
  backend = await startTestBackend();
  const issuer = new URL(serviceOrigins.account);
  const discovered = await oauth.discoveryRequest(issuer, options());
  server = await oauth.processDiscoveryResponse(issuer, discovered);
});
afterAll(() => backend.close());

/** Requests the page as the user's browser does, over plain HTTP on the loopback address. */
async function openSignIn(identity: string | undefined, verifier: string, state = 'from-here') {
  const page = new URL(server.authorization_endpoint ?? '');
  const port = backend.addressMap.hosts[page.hostname];
  page.search = new URLSearchParams({
    response_type: 'code',
    client_id: client.client_id,
    redirect_uri: redirectUri,
    scope: 'openid offline_access nuvik_work',
    state,
    code_challenge: await oauth.calculatePKCECodeChallenge(verifier),
    code_challenge_method: 'S256',
  }).toString();
  return fetch(`http://127.0.0.1:${port}${page.pathname}${page.search}`, {
    headers: { 'accept-language': 'zh-CN,zh;q=0.9' },
    ...(identity !== undefined && {
      method: 'POST',
      redirect: 'manual',
      body: new URLSearchParams({ identity }),
    }),
  });
}

async function redeem(identity: string, verifier: string, givenVerifier = verifier) {
  const answer = await openSignIn(identity, verifier);
  const callback = new URL(answer.headers.get('location') ?? '');
  const parameters = oauth.validateAuthResponse(server, client, callback, 'from-here');
  const redeemOnce = () =>
    oauth.authorizationCodeGrantRequest(
      server,
      client,
      oauth.None(),
      parameters,
      redirectUri,
      givenVerifier,
      options(),
    );
  return { first: await redeemOnce(), again: redeemOnce };
}

async function read(path: string, token: string) {
  const answer = await backend.fetch(`${serviceOrigins.api}${path}`, {
    headers: { authorization: `Bearer ${token}` },
  });
  return answer.status === 200 ? answer.json() : answer.status;
}

async function refresh(refreshToken: string, more: Record<string, string> = {}) {
  const answer = await oauth.refreshTokenGrantRequest(server, client, oauth.None(), refreshToken, {
    ...options(),
    additionalParameters: more,
  });
  return oauth.processRefreshTokenResponse(server, client, answer);
}

test('one click on the page signs the local user in', async () => {
  const page = await openSignIn(undefined, oauth.generateRandomCodeVerifier());
  expect(await page.text()).toContain('以 Alex 继续');

  const { first, again } = await redeem('local', oauth.generateRandomCodeVerifier());
  const tokens = await oauth.processAuthorizationCodeResponse(server, client, first);
  expect(await read('/user/info', tokens.access_token)).toMatchObject({
    user_id: 'user-local',
    nickname: 'Alex',
    is_biz: false,
  });
  expect((await again()).status, 'a code is good once').toBe(400);
});

test('a code is refused without its PKCE verifier', async () => {
  const { first } = await redeem('local', oauth.generateRandomCodeVerifier(), 'x'.repeat(43));
  expect(first.status).toBe(400);
});

test('cancelling redirects to the application, and a foreign redirect URI is refused', async () => {
  const cancelled = await openSignIn('', oauth.generateRandomCodeVerifier());
  expect(cancelled.headers.get('location')).toContain('error=access_denied');

  const port = Object.values(backend.addressMap.hosts)[0];
  const foreign = new URLSearchParams({
    response_type: 'code',
    client_id: client.client_id,
    redirect_uri: 'http://127.0.0.1.example.com/oauth/callback',
    code_challenge: 'x',
    code_challenge_method: 'S256',
  });
  const refused = await fetch(`http://127.0.0.1:${port}/oauth2/auth?${foreign}`, {
    method: 'POST',
    redirect: 'manual',
    body: new URLSearchParams({ identity: 'local' }),
  });
  expect(refused.status).toBe(400);
});

test('the session exchange returns a token whose expiry agrees with its claims', async () => {
  const answer = await backend.fetch(`${serviceOrigins.api}/auth/oauth/session`, {
    method: 'POST',
    headers: { authorization: `Bearer ${backend.signIn().accessToken}` },
  });
  const { token, expires_at } = (await answer.json()) as { token: string; expires_at: string };
  const claims = JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString());
  expect(claims).toMatchObject({ aud: 'user', sub: 'user-local', user_id: 'user-local' });
  expect(Date.parse(expires_at)).toBe(claims.exp * 1000);
});

describe('a session', () => {
  test('survives an application that dies before it stores the new refresh token', async () => {
    const { refreshToken } = backend.signIn();
    await refresh(refreshToken);
    const renewed = await refresh(refreshToken);
    await refresh(renewed.refresh_token ?? '');
    await expect(refresh(refreshToken)).rejects.toMatchObject({ error: 'invalid_grant' });
  });

  test('changes to the organisation and back', async () => {
    const { accessToken, refreshToken } = backend.signIn();
    const { identities } = (await read('/auth/oauth/identities', accessToken)) as {
      identities: { target: string; team_id: string }[];
    };
    const team = identities.find(({ target }) => target === 'biz')?.team_id ?? '';
    const member = await refresh(refreshToken, { target: 'biz', team_id: team });
    expect(await read('/user/info', member.access_token)).toMatchObject({
      is_biz: true,
      biz: { team_id: team },
    });
    expect(await read('/biz/user/v1/access-status', member.access_token)).toMatchObject({
      access: 'allowed',
      team_id: team,
    });
    expect(await read('/user/info', accessToken)).toMatchObject({ is_biz: false });

    const personal = await refresh(member.refresh_token ?? '', { target: 'c' });
    expect(await read('/user/info', personal.access_token)).toMatchObject({ is_biz: false });
    const foreign = refresh(personal.refresh_token ?? '', { target: 'biz', team_id: 'other' });
    await expect(foreign).rejects.toMatchObject({ error: 'invalid_grant' });
  });

  test('ends with the sign-out, its access tokens with it', async () => {
    const { accessToken, refreshToken } = backend.signIn();
    await oauth.revocationRequest(server, client, oauth.None(), refreshToken, options());
    expect(await read('/user/info', accessToken)).toBe(401);
    await expect(refresh(refreshToken)).rejects.toMatchObject({ error: 'invalid_grant' });
  });

  test('outlives its access tokens', async () => {
    const { accessToken, refreshToken } = backend.signIn();
    backend.accounts.expireTokens();
    expect(await read('/user/info', accessToken)).toBe(401);
    const renewed = await refresh(refreshToken);
    expect(await read('/user/info', renewed.access_token)).toMatchObject({ nickname: 'Alex' });
  });
});
