import { expect, test } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { classifyGatewayAuthError } from './auth-errors.ts';
import {
  bindGatewayEnvironment,
  isSafePublishedHttpUrl,
  isTokenBoundToGatewayEnvironment,
} from './definitions/environment-binding.ts';
import { GatewayBindings } from './gateway-binding.ts';
import type { GatewayConfig, GatewayEnvironment } from './definitions/gateway-config.ts';
import {
  MCP_GATEWAY_BASE_URL_ENV_VAR,
  resolveGatewayMcpUrl,
  validateDiscoveredGatewayMetadata,
} from './definitions/gateway-urls.ts';
import {
  parseGatewayInstanceConfig,
  sanitizeInvalidJsonEscapes,
} from '../markets/definitions/market-config.ts';
import { createGatewayProfiles, getGatewayProfiles } from './definitions/profiles.ts';

const environments: GatewayEnvironment[] = [
  { id: 'one', mcpOrigin: 'https://mcp.example', oauthOrigin: 'https://one.example' },
  { id: 'two', mcpOrigin: 'https://mcp.example', oauthOrigin: 'https://two.example' },
];
const oauth = 'https://two.example/connector-oauth/notes';
const entry: StoredServerConfig = {
  url: 'https://mcp.example/connectors/notes/mcp',
  gatewayProfile: 'acg',
  gatewayAuth: {
    authorizationUrl: `${oauth}/authorize`,
    tokenUrl: `${oauth}/token`,
    clientId: 'desktop',
  },
  gatewayAllowedMethods: [' tools/list ', 'tools/list', 'resources/read', 'tools/destroy'],
};

function createBindings(running?: GatewayConfig) {
  const warnings: { message: string; fields: unknown }[] = [];
  const bindings = new GatewayBindings({
    profiles: () => createGatewayProfiles({ environments }),
    environment: () => ({}),
    getRunningConfig: () => running,
    log: { ...silentLogger, warn: (message, fields) => void warnings.push({ message, fields }) },
  });
  return { bindings, warnings };
}

test('invalid escapes in JSON strings become literal backslashes', () => {
  const repair = (text: string): unknown => JSON.parse(sanitizeInvalidJsonEscapes(text));
  expect(repair(String.raw`{"pattern":"\d+\n\"\u0041","path":"C:\Users"}`)).toEqual({
    pattern: '\\d+\n"A',
    path: String.raw`C:\Users`,
  });
  expect(sanitizeInvalidJsonEscapes('"a\\')).toBe('"a\\');
});

test('a market definition prefers a published provider to the fields of its server', () => {
  const server = { oauth_token_url: 'https://a.example/token', gateway_type: 'other' };
  const provider = { enabled: true, status: 'published', token_url: ' https://b.example/token ' };
  const parse = (oauthProvider: object) =>
    parseGatewayInstanceConfig(
      { gateway: { gateway_type: 'acg' }, oauthProvider, server, connectorId: 'notes' },
      silentLogger,
    );
  expect(parse({ ...provider, client_id: 'desktop' })).toMatchObject({
    gatewayType: 'acg',
    tokenUrl: 'https://b.example/token',
    clientId: 'desktop',
    requireProviderToken: true,
  });
  const draft = parse({ ...provider, status: 'draft', client_id: 'desktop' });
  expect(draft).toMatchObject({ tokenUrl: 'https://a.example/token', clientId: undefined });
});

test('gateway addresses must be https, and relative ones need a base', () => {
  const resolve = (url: string, base?: string) => {
    const result = resolveGatewayMcpUrl(url, { [MCP_GATEWAY_BASE_URL_ENV_VAR]: base });
    return result.ok ? result.url : result.error;
  };
  expect(resolve(' HTTPS://a.example/mcp ')).toBe('HTTPS://a.example/mcp');
  expect(resolve('notes/mcp', 'https://a.example/base')).toBe('https://a.example/base/notes/mcp');
  expect(resolve('notes/mcp', 'http://a.example')).toMatch(/^joined MCP url is not https/);
  expect(resolve('http://a.example')).toMatch(/^refusing non-https/);
  expect(resolve('notes')).toMatch(/is not configured$/);

  const authorization_endpoint = 'https://a.example/authorize';
  expect(validateDiscoveredGatewayMetadata({ authorization_endpoint })).toMatchObject({
    error: expect.stringContaining('token=<none>'),
  });
  const token_endpoint = 'http://a.example/token';
  expect(validateDiscoveredGatewayMetadata({ authorization_endpoint, token_endpoint })).toEqual({
    ok: false,
    error: `discovery token_endpoint is not https: ${token_endpoint}`,
  });
});

test.each([
  'https://a.example/x%2Fy',
  'https://a.example/./x',
  'https://a.example/x/..',
  'https://a.example/x#',
  ' https://a.example/x',
  String.raw`https://a.example\x`,
  'http://a.example/x',
])('the published address %s is refused', (url) => {
  expect(isSafePublishedHttpUrl('https://a.example/x?y=1')).toBe(true);
  expect(isSafePublishedHttpUrl(url)).toBe(false);
});

test('a connector is bound to the environment of all its addresses', () => {
  const { bindings, warnings } = createBindings();
  const installed = bindings.resolveInstalledGatewayConfig('notes', entry);
  expect(installed).toMatchObject({
    config: {
      environmentId: 'two',
      allowedOAuthHostSuffixes: ['two.example'],
      allowedMethods: ['tools/list', 'resources/read'],
    },
  });
  expect(warnings).toMatchObject([{ fields: { unknown: ['tools/destroy'] } }]);
  expect(
    bindings.resolveHttpCliGatewayConfig('notes', {
      config: { ...entry, gatewayAllowedMethods: ['resources/read'] },
    })?.allowedMethods,
  ).toEqual(['initialize', 'tools/list', 'tools/call']);

  const { gatewayAuth } = entry;
  const refusals: [Partial<StoredServerConfig>, string][] = [
    [{ gatewayProfile: 'x' }, 'unknown_profile'],
    [{ gatewayAdapterHandler: 'x' }, 'unsupported_adapter'],
    [{ url: 'https://evil.example/mcp' }, 'environment_mismatch'],
    [
      {
        gatewayAuth: {
          ...gatewayAuth,
          tokenUrl: 'https://one.example/connector-oauth/notes/token',
        },
      },
      'environment_mismatch',
    ],
    [{ gatewayAuth: { ...gatewayAuth, tokenUrl: `${oauth}/authorize` } }, 'environment_mismatch'],
    [{ gatewayAuth: { tokenUrl: `${oauth}/token` } }, 'oauth_endpoints_missing'],
  ];
  for (const [change, reason] of refusals) {
    const result = bindings.resolveInstalledGatewayConfig('notes', { ...entry, ...change });
    expect(result).toEqual({ ok: false, reason });
  }
});

test('a connection with an outdated configuration is blocked', () => {
  const installed = createBindings().bindings.resolveInstalledGatewayConfig('notes', entry);
  const { config } = installed as { config: GatewayConfig };
  const { bindings } = createBindings(config);
  expect(bindings.requireGatewayConfig('notes', entry)).toBe(config);
  const changed = { ...entry, gatewayRequireProviderToken: false };
  expect(() => bindings.requireGatewayConfig('notes', changed)).toThrow('not available');
});

test('a stored token belongs to one environment, also under an earlier path pattern', () => {
  const installed = createBindings().bindings.resolveInstalledGatewayConfig('notes', entry);
  const { config } = installed as { config: GatewayConfig };
  const token = {
    clientId: 'desktop',
    authorizationEndpoint: `${oauth}/authorize`,
    tokenEndpoint: `${oauth}/token`,
  };
  const isBound = (change: object, rules: Partial<GatewayConfig> = {}) =>
    isTokenBoundToGatewayEnvironment({ ...token, ...change }, { ...config, ...rules });
  expect(isBound({})).toBe(true);
  expect(isBound({ clientId: 'other' })).toBe(false);
  expect(isBound({ tokenEndpoint: 'https://one.example/connector-oauth/notes/token' })).toBe(false);
  const old = 'https://two.example/oauth/notes';
  const early = { authorizationEndpoint: `${old}/authorize`, tokenEndpoint: `${old}/token` };
  const rules = { storedOAuthEndpointPathPattern: /^\/oauth\/([\w-]+)\/(authorize|token)$/ };
  expect(isBound(early)).toBe(false);
  expect(isBound(early, rules)).toBe(true);
  const other = 'https://two.example/oauth/mail';
  const foreign = { authorizationEndpoint: `${other}/authorize`, tokenEndpoint: `${other}/token` };
  expect(isBound(foreign, rules)).toBe(false);
});

test('a published connector uses exactly its published endpoints', () => {
  const [profile] = createGatewayProfiles({ environments, clientId: 'desktop' });
  const oauthEndpointBinding = {
    authorizationEndpoint: `${oauth}/authorize`,
    tokenEndpoint: `${oauth}/token`,
    clientId: 'desktop',
  };
  const config = { ...profile!, publishedHttpBindingRequired: true, oauthEndpointBinding };
  const bind = (token: string) =>
    bindGatewayEnvironment(config, entry.url!, `${oauth}/authorize`, token);
  expect(bind(`${oauth}/token`)).toMatchObject({ acgTokenEnvVar: '' });
  expect(bind(`${oauth}/token?x=1`)).toBeUndefined();
});

test('an error that names its reason is judged by that alone', () => {
  const [profile] = createGatewayProfiles({ environments });
  const classify = (error: unknown) => classifyGatewayAuthError(profile!, error);
  const message = 'Provider token expired';
  expect(classify(new Error(message))).toBe('provider');
  expect(classify({ message, data: { errCode: 'OTHER' } })).toBeNull();
  expect(classify({ data: { errCode: 'MCP_GATEWAY_ACCOUNT_AUTH_REQUIRED' } })).toBe('account');
  expect(classify({ message: '' })).toBeNull();
});

test('the device configuration can replace the gateways of the product', () => {
  const gateways = JSON.stringify(environments.slice(0, 1));
  const [profile] = getGatewayProfiles({ NUVIKWORK_CONNECTOR_GATEWAYS: gateways });
  expect(profile?.environments).toEqual(environments.slice(0, 1));
  expect(() => getGatewayProfiles({ NUVIKWORK_CONNECTOR_GATEWAYS: '{' })).toThrow('expected array');
});
