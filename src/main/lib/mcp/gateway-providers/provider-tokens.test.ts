import { expect, test } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import type { McpOAuthToken } from '../oauth/oauth-token.ts';
import { createAccountTokenProvider } from './account-token-provider.ts';
import { GatewayCredentials } from './credentials.ts';
import { GatewayBindings } from './gateway-binding.ts';
import type { GatewayConfig } from './definitions/gateway-config.ts';
import { createGatewayProfiles } from './definitions/profiles.ts';
import { GatewayProviderTokens } from './provider-tokens.ts';

const environments = [
  { id: 'one', mcpOrigin: 'https://mcp.example', oauthOrigin: 'https://a.example' },
];
const oauth = 'https://a.example/connector-oauth/notes';
const endpoints = { authorizationUrl: `${oauth}/authorize`, tokenUrl: `${oauth}/token` };

const token: McpOAuthToken = {
  accessToken: 'first',
  clientId: 'desktop',
  authorizationEndpoint: endpoints.authorizationUrl,
  tokenEndpoint: endpoints.tokenUrl,
};

function createTokens(tokenRefreshMode: GatewayConfig['tokenRefreshMode'] = 'refresh') {
  const profiles = createGatewayProfiles({ environments });
  const bindings = new GatewayBindings({
    profiles: () => profiles,
    environment: () => ({}),
    getRunningConfig: () => undefined,
    log,
  });
  const installed = bindings.resolveInstalledGatewayConfig('notes', {
    url: 'https://mcp.example/connectors/notes/mcp',
    gatewayProfile: 'acg',
    gatewayAuth: { ...endpoints, clientId: 'desktop' },
  });
  if (!installed.ok) throw new Error(installed.reason);
  const config = { ...installed.config, tokenRefreshMode };
  let user: string | undefined = 'ana';
  let refresh = async (): Promise<McpOAuthToken> => ({ ...token, accessToken: 'renewed' });
  const stored = new Map<string, McpOAuthToken>([['ana', token]]);
  const tokens = new GatewayProviderTokens({
    getUserId: () => user,
    store: {
      get: () => stored.get(user!),
      set: (_name, value) => void stored.set(user!, value),
      remove: () => void stored.delete(user!),
      prepareRenewal: () => {
        const owner = user!;
        return (renewed) => void stored.set(owner, renewed);
      },
    },
    refresh: () => refresh(),
    log,
  });
  return {
    config,
    tokens,
    stored,
    read: () => tokens.getGatewayAccessTokenResult('notes', config),
    peek: () => tokens.peekGatewayAccessToken('notes', config),
    signInAs: (name?: string) => (user = name),
    setRefresh: (next: typeof refresh) => (refresh = next),
  };
}

test('a provider token is handed out only to the user who has obtained it', async () => {
  const { read, peek, signInAs, stored, setRefresh } = createTokens();
  expect(peek()).toBeNull();
  expect(await read()).toEqual({ accessToken: 'first' });
  expect(peek()).toBe('first');
  signInAs('ben');
  expect([peek(), await read()]).toEqual([null, {}]);

  // The user changes while the token is being renewed.
  signInAs('ana');
  stored.set('ana', { ...token, refreshToken: 'r', expiresAt: Date.now() });
  setRefresh(async () => {
    signInAs('ben');
    return { ...token, accessToken: 'renewed' };
  });
  expect(await read()).toEqual({});
  expect(stored.has('ben')).toBe(false);
  // The provider accepts only the new refresh token when the first user returns.
  expect(stored.get('ana')).toMatchObject({ accessToken: 'renewed' });
});

test('a late failure does not remove a newer authorization', async () => {
  const { tokens, stored } = createTokens();
  const early = tokens.captureAuthorization('notes');
  tokens.store('notes', { ...token, accessToken: 'second' });
  await tokens.discardUnusableToken('notes', 'refused', early);
  expect(stored.get('ana')?.accessToken).toBe('second');

  const first = tokens.captureAuthorization('notes');
  await tokens.discardUnusableToken('notes', 'refused', first);
  expect(stored.has('ana')).toBe(false);
  // The same token, stored again, is a new authorization.
  tokens.store('notes', { ...token, accessToken: 'second' });
  expect(tokens.isAuthorizationCurrent(first)).toBe(false);
  expect(tokens.captureAuthorization('notes').generation).toBe(first.generation + 1);
});

test('a token of another environment and an expired one are discarded', async () => {
  const { read, stored } = createTokens('reauthorize');
  stored.set('ana', { ...token, refreshToken: 'r', expiresAt: Date.now() + 1000 });
  expect(await read()).toEqual({ accessToken: 'first' });
  for (const change of [{ expiresAt: Date.now() - 1 }, { clientId: 'other' }]) {
    stored.set('ana', { ...token, refreshToken: 'r', ...change });
    expect(await read()).toEqual({});
    expect(stored.has('ana')).toBe(false);
  }
});

test('tools can be listed in the background only while every credential is at hand', async () => {
  const { config, tokens, read } = createTokens();
  let accountToken: string | null = 'account';
  const credentials = new GatewayCredentials({
    tokens,
    account: { peekToken: () => accountToken, getToken: async () => accountToken },
    environment: () => ({ OVERRIDE: 'reviewer' }),
  });
  const canPrepare = (change: Partial<GatewayConfig> = {}): boolean =>
    credentials.canPrepareGatewayToolDirectory('notes', { ...config, ...change });
  expect(canPrepare()).toBe(false);
  await read();
  expect(canPrepare()).toBe(true);
  expect(canPrepare({ allowedMethods: ['tools/call'] })).toBe(false);
  const session = { kind: 'agent-session', header: 'x', requiredFor: ['tools/list'] };
  expect(canPrepare({ credentials: [session] })).toBe(false);
  accountToken = null;
  expect(canPrepare()).toBe(false);
  expect(canPrepare({ acgTokenEnvVar: 'OVERRIDE' })).toBe(true);
});

test('the account token is sent only to the product’s own servers', async () => {
  const create = createAccountTokenProvider({
    getToken: async () => 'account',
    recoverToken: async () => 'renewed',
    getTrustedOrigins: () => ['https://mcp.example'],
  });
  const getToken = (url: string, rejected?: string) =>
    create({
      serverName: 'notes',
      config: { url },
      assertCurrent: async () => {},
      credentials: { get: () => undefined, set: () => {} },
    }).getToken({ rejected });
  expect(await getToken('https://mcp.example/a')).toBe('account');
  expect(await getToken('https://mcp.example/a', 'account')).toBe('renewed');
  for (const url of ['https://mcp.example.evil/', 'http://mcp.example/']) {
    await expect(getToken(url)).rejects.toThrow('IDENTITY_GATEWAY_CONFIG_INVALID');
  }
});
