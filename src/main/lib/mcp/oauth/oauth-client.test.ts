import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { expect, test } from 'vitest';
import { type OAuthClientConfig, VozudADiri } from './oauth-client.ts';
import { classifyRefreshFailure, formatOAuthError } from './token-errors.ts';
import { identityTicketHeader } from './token-redirects.ts';

const endpoint = 'https://sign-in.example/token';
const granted = { access_token: 'new', expires_in: 60 };

/** Creates a client whose requests get these responses in turn. */
function openClient(responses: Response[], config: Partial<OAuthClientConfig> = {}) {
  const requests: { url: string; method?: string; headers: Headers; body: unknown }[] = [];
  const fetch: NetworkFetch = async (input, { method, headers, body } = {}) => {
    requests.push({
      url: input instanceof Request ? input.url : input.toString(),
      method,
      headers: new Headers(headers),
      body,
    });
    return responses.shift()!;
  };
  const callbacks = { onStatus: () => {} };
  const mcpBaseUrl = 'https://tools.example/mcp';
  return { client: new VozudADiri({ mcpBaseUrl, ...config }, callbacks, { fetch, log }), requests };
}

function redirect(status: number, location: string): Response {
  return new Response(null, { status, headers: { location } });
}

test.each([
  [{ callbackHost: '0.0.0.0' }, 'localhost or 127.0.0.1'],
  [{ callbackHost: '::1' }, 'localhost or 127.0.0.1'],
  [{ callbackPath: 'callback' }, 'absolute URL path'],
  [{ callbackPath: '/callback?a' }, 'absolute URL path'],
  [{ callbackPath: '/callback#a' }, 'absolute URL path'],
  [{ callbackPath: String.raw`/call\back` }, 'absolute URL path'],
])('the callback configuration %j is refused', (config, message) => {
  expect(() => openClient([], config)).toThrow(message);
});

test('a client authenticates as its server expects, and keeps a refresh token that was not replaced', async () => {
  const unreadable = { ...granted, expires_in: 'soon', scope: ['files'] };
  const { client, requests } = openClient([Response.json(unreadable), Response.json(granted)]);
  const result = await client.refreshAccessToken(
    'old',
    'me',
    endpoint,
    'a b:c',
    'client_secret_basic',
  );
  expect(result).toMatchObject({
    accessToken: 'new',
    refreshToken: 'old',
    refreshTokenReturned: false,
    refreshTokenRotated: false,
  });
  const basic = Buffer.from('me:a+b%3Ac').toString('base64');
  expect(requests[0]!.headers.get('authorization')).toBe(`Basic ${basic}`);
  expect(requests[0]!.body).toBe('grant_type=refresh_token&refresh_token=old');

  await client.refreshAccessToken('old', 'me', endpoint, 'secret', 'client_secret_post');
  expect(requests[1]!.body).toContain('client_id=me&client_secret=secret');
  const withoutSecret = client.refreshAccessToken('old', 'me', endpoint, '', 'client_secret_post');
  await expect(withoutSecret).rejects.toThrow('Missing OAuth client secret');
  expect(requests).toHaveLength(2);
});

test('a redirected token request keeps its credentials to their origin and away from http', async () => {
  const prepareIdentityTicket = async () => () => 'ticket';
  const refresh = (...responses: Response[]) => {
    const { client, requests } = openClient(responses, { prepareIdentityTicket });
    const result = client.refreshAccessToken('old', 'me', endpoint, 's', 'client_secret_basic');
    return result.then(
      () => requests,
      (error: Error) => Object.assign(requests, { error: error.message }),
    );
  };
  const moved = await refresh(redirect(307, 'https://other.example/token'), Response.json(granted));
  expect(moved[0]!.headers.get(identityTicketHeader)).toBe('ticket');
  expect(moved[1]).toMatchObject({ method: 'POST', body: expect.stringContaining('old') });
  expect(Array.from(moved[1]!.headers.keys())).toEqual(['accept', 'content-type']);

  const seen = await refresh(redirect(302, '/elsewhere'), Response.json(granted));
  expect(seen[1]).toMatchObject({ method: 'GET', body: undefined });
  expect(seen[1]!.headers.get(identityTicketHeader)).toBe('ticket');

  for (const target of ['http://sign-in.example/', 'file:///a', 'https://me:pw@sign-in.example/']) {
    const refused = await refresh(redirect(307, target));
    expect(refused).toMatchObject({ error: 'Invalid OAuth token redirect target', length: 1 });
  }
  const loop = Array.from({ length: 9 }, () => redirect(307, '/token'));
  expect(await refresh(...loop)).toMatchObject({ error: 'OAuth token redirect limit exceeded' });
});

test.each([
  [400, '{"error":"invalid_grant"}', 'permanent', 'invalid_grant'],
  [401, '', 'permanent', 'token endpoint returned 401'],
  [503, '', 'transient', 'token endpoint returned 503'],
  // Some servers refuse with a successful status.
  [200, '{"error":"bad_refresh_token"}', 'permanent', 'token endpoint returned 400'],
])('a refresh that gets %i %s fails for a %s reason', async (status, body, kind, reason) => {
  const { client } = openClient([new Response(body, { status })]);
  const failure = client.refreshAccessToken('old', 'me', endpoint).catch(classifyRefreshFailure);
  expect(await failure).toEqual({ kind, reason });
});

test('the error of a refused request holds no secret', async () => {
  const body = `secret-token secret ${'x'.repeat(5000)}`;
  const { client } = openClient([new Response(body, { status: 400 })]);
  const refused = client.refreshAccessToken('secret-token', 'me', endpoint, 'secret');
  const { diagnostics } = formatOAuthError(await refused.catch((error: unknown) => error));
  const { responseBody } = diagnostics as { responseBody: string };
  expect(responseBody).toMatch(/^\[REDACTED\] \[REDACTED\] x+\.\.\.\[truncated\]$/);
  expect(responseBody).toHaveLength(4000 + '...[truncated]'.length);
  expect(JSON.stringify(diagnostics)).not.toContain('secret');
});
