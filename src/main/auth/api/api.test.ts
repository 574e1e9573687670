import { describe, expect, it, vi } from 'vitest';
import { ServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { createApiConfigFor } from '#main/lib/config/product-api/api-config.ts';
import { silentLogger } from '#shared/logger.ts';
import { AppProfileFacade } from '#shared/profile/app-profile.ts';
import { nonProductionOrigins, serviceOrigins } from '#shared/profile/origins.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { signInTestAccount } from '#test/account.ts';
import { NuvikWorkApiSession } from './api-session.ts';
import { createAuthFetch } from './auth-fetch.ts';
import { getAuthBaseUrl, getOpenApiBaseUrl } from './base-urls.ts';
import { OAuthSessionExchangeClient, parseCredential } from './oauth-session-exchange.ts';

it('repeats a refused request of a web session whose token was refreshed meanwhile', async () => {
  const { manager } = await signInTestAccount();
  await manager.startWebIdentitySession();
  const sent: (string | null)[] = [];
  const api = new NuvikWorkApiSession({
    config: createApiConfigFor(serviceOrigins.api),
    resolveAuthManager: () => manager,
    fetchImpl: async (_input, init) => {
      sent.push(new Headers(init?.headers).get('Authorization'));
      if (sent.length > 1) return Response.json({});
      await manager.refresh();
      return Response.json({}, { status: 401 });
    },
  });

  await expect(api.request({ method: 'GET', path: '/any' })).resolves.toMatchObject({
    status: 200,
  });
  expect(sent[1]).toBe(`Bearer ${manager.getAccessToken()}`);
  expect(sent[1]).not.toBe(sent[0]);
});

describe('the session exchange', () => {
  it('returns a separate token, or throws', async () => {
    const { api, backend, manager } = await signInTestAccount();
    const client = new OAuthSessionExchangeClient(api);
    const { token, expiresAt } = await client.exchange();
    expect(token).not.toBe(manager.getAccessToken());
    expect(expiresAt).toBeGreaterThan(Date.now());

    const path = '/auth/oauth/session';
    backend.faultInjector.arrange([{ path, body: { token } }]);
    await expect(client.exchange()).rejects.toThrow('Invalid OAuth session exchange response');
    backend.faultInjector.arrange([{ path, status: 403, body: { code: 'NO' } }]);
    const onResponseFailure = vi.fn<() => void>();
    await expect(client.exchange({ onResponseFailure })).rejects.toMatchObject({ status: 403 });
    expect(onResponseFailure).toHaveBeenCalledOnce();
  });

  const now = Date.parse('2030-01-01T00:00:00Z');
  const exp = now / 1000 + 60;
  const answer = (claims: object, expires_at = '2030-01-01T00:01:00Z') => {
    const middle = Buffer.from(JSON.stringify({ exp, aud: 'biz', sub: 'ann', ...claims }));
    return { token: `a.${middle.toString('base64url')}.c`, expires_at };
  };
  it.each([
    [answer({}), true],
    [answer({ user_id: 'ann' }, '2030-01-01T00:01:00.000+00:00'), true],
    [answer({}, '2030-01-01T01:01:00+01:00'), false],
    [answer({ exp: exp + 1 }), false],
    [answer({ exp: exp - 120 }, '2029-12-31T23:59:00Z'), false],
    [answer({ exp: Date.UTC(2030, 2, 2) / 1000 }, '2030-02-30T00:00:00Z'), false],
    [answer({ aud: 'model' }), false],
    [answer({ user_id: 'bob' }), false],
    [{ ...answer({}), token: 'a.b' }, false],
  ])('requires the claims to agree with the response: %j', (data, isGood) => {
    expect(parseCredential(data, now) !== null).toBe(isGood);
  });
});

it('uses the DNS fallback for the sign-in service, unless the request sets its own options', async () => {
  const dispatcher = { dispatch: () => true, close: async () => {} };
  const sent = vi.fn<typeof fetch>(async () => new Response());
  const ask = async (
    url: string,
    profile: { isCustomer?: boolean; forAll?: boolean },
    init = {},
  ) => {
    const authFetch = createAuthFetch({
      runtime: () => ({ getFetch: () => sent, getDnsFallbackDispatcher: () => dispatcher }),
      isCustomerProfile: () => profile.isCustomer ?? false,
      hasFallbackForEveryOrigin: () => profile.forAll ?? false,
    });
    await authFetch(url, init);
    return sent.mock.lastCall?.[1] as { dispatcher?: unknown };
  };
  const ours = `${serviceOrigins.account}/auth/oauth/token`;
  expect((await ask(ours, {})).dispatcher).toBe(dispatcher);
  expect((await ask('https://login.example', { isCustomer: true, forAll: true })).dispatcher).toBe(
    dispatcher,
  );
  expect((await ask(ours, { isCustomer: true })).dispatcher).toBeUndefined();
  expect((await ask(ours, {}, { dovriRequestTimeoutMs: 5 })).dispatcher).toBeUndefined();
});

it('resolves the base URLs of the account services', () => {
  const profile = new AppProfileFacade();
  profile.bootstrap(profileDefinition);
  const endpointsOf = (variables: Record<string, string>) =>
    new ServiceEndpoints({
      profile,
      readDeviceEnvironment: () => variables,
      processEnvironment: {},
      log: silentLogger,
    });
  expect(getOpenApiBaseUrl(endpointsOf({}))).toBe(serviceOrigins.api);
  const { web } = nonProductionOrigins.test;
  const daily = endpointsOf({ DOVRI_ENV: 'test' });
  expect([getOpenApiBaseUrl(daily), getAuthBaseUrl(daily, profile)]).toEqual([web, web]);

  const customer = new AppProfileFacade();
  const authBaseUrl = 'https://login.own.example';
  const runtime = { auth: { sources: { authBaseUrl } } };
  customer.bootstrap({ ...profileDefinition, distribution: undefined, runtime });
  expect(getAuthBaseUrl(endpointsOf({}), customer)).toBe(authBaseUrl);
  expect(getAuthBaseUrl(daily, customer)).toBe(web);
});
