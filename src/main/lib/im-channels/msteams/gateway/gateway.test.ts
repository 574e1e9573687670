import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { teamsBot, TeamsGatewayStandIn } from '../test/teams-gateway-stand-in.ts';
import { DovriAuthError, getDovriAuthToken } from './account-token.ts';
import { normalizeGatewayAddress, readGatewayStrategyId } from './gateway-address.ts';
import { TeamsGatewayApi } from './gateway-api.ts';
import { MAX_INLINE_WS_PAYLOAD_BYTES } from './gateway-commands.ts';
import { TeamsWsClient } from './teams-ws-client.ts';

let gateway: TeamsGatewayStandIn;
let client: TeamsWsClient | undefined;
const statuses: unknown[] = [];
beforeEach(async () => {
  gateway = await TeamsGatewayStandIn.start();
  statuses.length = 0;
});
afterEach(async () => {
  client?.stop();
  await gateway.close();
});

const createApi = (getAccountToken = async (_forceRefresh?: boolean) => 'account') =>
  new TeamsGatewayApi({
    baseUrl: gateway.origin,
    instanceId: 'computer-1',
    getAccountToken,
    fetch,
    log: silentLogger,
  });

async function connect(options: { token?: string; refresh?: () => Promise<string> } = {}) {
  client = new TeamsWsClient({
    url: gateway.origin.replace('http', 'ws'),
    gatewaySessionToken: options.token ?? (await createApi().openSession()),
    credentials: teamsBot,
    instanceId: 'computer-1',
    log: silentLogger,
    refreshSessionToken: options.refresh,
    onStatus: (...status) => statuses.push(status.filter(Boolean).join(' ')),
    onDelivery: async () => {},
    reconnectBaseDelayMs: 1,
  });
  await client.start();
  return client;
}

const reference = {
  serviceUrl: 'https://smba.example',
  conversation: { id: 'a:1' },
  bot: { id: '28:app' },
};
const unbinding = { aadObjectId: 'ann', botAppId: 'a', tenantId: 't', instanceId: 'i' };

it('replaces a rejected session token once', async () => {
  await connect({ token: 'expired', refresh: () => createApi().openSession() });
  await vi.waitFor(() => expect(statuses).toContain('registered'));
  client?.stop();
  const stillExpired = connect({ token: 'expired', refresh: async () => 'expired too' });
  await expect(stillExpired).rejects.toThrow('401');
});

it('reconnects after a cut, and gives up when the gateway stays away', async () => {
  await connect();
  await vi.waitFor(() => expect(statuses).toEqual(['connecting', 'registered']));
  gateway.cut();
  await vi.waitFor(() => expect(statuses.filter((it) => it === 'registered')).toHaveLength(2));
  await gateway.close();
  await vi.waitFor(() => expect(statuses.at(-1)).toMatch(/^failed .*ECONNREFUSED/), 9000);
  expect(statuses.slice(4).filter((it) => it === 'connecting')).toHaveLength(10);
});

it('tells a bot that another computer uses from a refused one', async () => {
  gateway.registrationErrors = [{ errorCode: 'BOT_ALREADY_CLAIMED' }];
  const connection = await connect();
  const result = await connection.waitForRegisterAck();
  expect(result).toMatchObject({ ok: false, errors: [{ errorCode: 'BOT_ALREADY_CLAIMED' }] });
  expect(statuses.at(-1)).toBe('register_failed BOT_ALREADY_CLAIMED');
  gateway.registrationErrors = [];
  const next = connection.waitForRegisterAck();
  gateway.cut();
  expect(await next).toMatchObject({ ok: true });
});

it('sends no frame that is too large, except for references', async () => {
  const connection = await connect();
  const text = 'a'.repeat(MAX_INLINE_WS_PAYLOAD_BYTES);
  await expect(connection.send(reference, { text })).rejects.toThrow(
    /^Teams WS payload too large \(bytes=\d+, limit=262144\); use FileConsent/,
  );
  const upload = { mediaToken: text, fileName: 'a', fileSize: 1, contentType: 'b' };
  await connection.uploadFileRef(reference, upload);
  await connection.approvePairing('request-1');
  expect([gateway.files, gateway.approvals]).toEqual([['a'], ['request-1']]);
  gateway.refusal = 'Not a member';
  await expect(connection.send(reference, { text: 'hi' })).rejects.toThrow('Not a member');
});

it('fails what waits when it stops', async () => {
  const connection = await connect();
  const waiting = connection.send(reference, { text: 'hi' });
  connection.stop();
  await expect(waiting).rejects.toThrow('WS client stopped');
  await expect(connection.send(reference, { text: 'hi' })).rejects.toThrow('not connected');
});

it.each([
  [409, undefined, 'Unbind conflict: binding belongs to another instance'],
  [500, 'x'.repeat(300), `Gateway unbind failed: 500 Internal Server Error - ${'x'.repeat(200)}`],
  [200, '{"ok":true}', 'Gateway unbind response malformed'],
])('explains the answer %i to an unbinding', async (status, body, message) => {
  gateway.answer('POST /v1/pairing/unbind', status, body);
  await expect(createApi().unbindFromTeamsGateway(unbinding)).rejects.toThrow(message);
});

it('calls the gateway with the right tokens', async () => {
  const api = createApi();
  expect(await api.unbindFromTeamsGateway(unbinding)).toEqual({ ok: true, removed: true });
  expect(await api.cleanupTeamsConfigFromGateway({ botAppId: 'a' }, 'given')).toEqual({ ok: true });
  expect(await api.checkTeamsGatewayReachable(silentLogger)).toBeUndefined();
  gateway.answer('DELETE /v1/session', 500);
  await api.unregisterFromTeamsGateway('computer-1', 'given');
  expect(gateway.requests.map(({ route, token }) => `${route} ${token.slice(0, 7)}`)).toEqual([
    'POST /v1/session account',
    expect.stringMatching(/^POST \/v1\/pairing\/unbind \S{7}$/),
    'POST /v1/pairing/cleanup-config given',
    'GET /health ',
    'DELETE /v1/session given',
  ]);
  await gateway.close();
  expect(await api.checkTeamsGatewayReachable(silentLogger)).toMatch(
    /^url=.*, error=fetch failed, cause=.+/,
  );
});

it('uses a token that stays valid, and asks for a sign-in without one', async () => {
  const tokens = {
    getAccessTokenInfo: () => ({ token: 'old', expireTimeMs }),
    ensureFreshAccessToken: async () => fresh,
  };
  let expireTimeMs = Date.now() + 3_600_000;
  let fresh: string | null = 'new';
  expect(await getDovriAuthToken(false, tokens)).toBe('old');
  expect(await getDovriAuthToken(true, tokens)).toBe('new');
  expireTimeMs = Date.now() + 1000;
  expect(await getDovriAuthToken(false, tokens)).toBe('new');
  fresh = null;
  await expect(getDovriAuthToken(false, tokens)).rejects.toThrow(DovriAuthError);
});

it('finds the strategy for the gateway', () => {
  const profile = (value: unknown) => ({ runtimeValueAt: () => value });
  const apiBaseUrl = 'https://api.example';
  expect(() => readGatewayStrategyId(profile(''), { apiBaseUrl })).toThrow('not configured');
  const explicit = { apiBaseUrl, imGatewaySourceStrategyId: 'explicit-only' };
  expect(readGatewayStrategyId(profile('own'), explicit)).toBe('explicit-only');
  expect(readGatewayStrategyId(profile('own'), {})).toBe('own');
  expect(readGatewayStrategyId(profile('explicit-only'), {})).toBeUndefined();
});

it.each([
  'http://gateway.example',
  'https://me@gateway.example',
  'gateway.example',
  'https://a.b/?c',
])('refuses the gateway address %s', (address) => {
  expect(() => normalizeGatewayAddress(address)).toThrow('TEAMS_GATEWAY_ADDRESS_REFUSED');
});
