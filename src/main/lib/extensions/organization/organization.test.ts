import { expect, test, vi } from 'vitest';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import type { NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import {
  OrganizationApiClient,
  SsoTicketTransportError,
  SsoTicketUnavailableError,
} from './organization-api-client.ts';
import {
  parseCliConfig,
  parsePrivateMarkets,
  parseResourceSettings,
} from './marketplace-settings.ts';

type Request = () => Pick<NuvikWorkApiSession, 'request'>;

const answer = (data: unknown) => async () => ({
  status: 200,
  headers: new Headers(),
  data,
  requestId: undefined,
});

function createClient(request: ReturnType<Request>['request']) {
  return new OrganizationApiClient({
    baseUrl: 'https://organization.test',
    createSession: () => ({ request }),
  });
}

test('a ticket request ends when its time is up, the caller aborts or the caller is outdated', async () => {
  const hanging = createClient(() => new Promise(() => {}));
  await expect(hanging.requestSsoTicketAttempt('org', 'key', 1)).rejects.toMatchObject({
    name: 'SsoTicketTransportError',
    reason: 'timeout',
  });
  const reason = new Error('closed');
  await expect(
    hanging.requestSsoTicketAttempt('org', 'key', 60_000, () => {}, AbortSignal.abort(reason)),
  ).rejects.toBe(reason);
  const request = vi.fn<ReturnType<Request>['request']>(answer({ auth_token: 't' }));
  await expect(
    createClient(request).requestSsoTicketAttempt('org', 'key', 60_000, () => {
      throw new Error('outdated');
    }),
  ).rejects.toThrow('outdated');
  expect(request).not.toHaveBeenCalled();
});

test('only transport failures are tried again', async () => {
  const failures: unknown[] = [new TypeError('fetch failed')];
  const client = createClient(async () => {
    const failure = failures.shift();
    if (failure) throw failure;
    return answer({ auth_token: 't' })();
  });
  const options = { integrationKey: 'erp', maxAttempts: 2, assertCurrent: () => {} };
  expect(await client.resolveSsoTicket(options)).toEqual({ authToken: 't' });
  failures.push(new TypeError('fetch failed'), new TypeError('fetch failed'));
  await expect(client.resolveSsoTicket(options)).rejects.toBeInstanceOf(SsoTicketTransportError);
  const data = { code: 'connector_connection_not_found' };
  failures.push(new ApiHttpError({ status: 404, headers: new Headers(), data }));
  await expect(client.resolveSsoTicket(options)).rejects.toEqual(
    new SsoTicketUnavailableError('erp', data.code),
  );
});

test('an organisation configures its markets', async () => {
  const client = createClient(
    answer({
      enterprise: { enabled: true, web_url: 'https://market.example', cli: { other: {} } },
      private_markets: [],
    }),
  );
  expect(await client.getMarketplaceConfig('org')).toEqual({
    enterprise: {
      enabled: true,
      webUrl: 'https://market.example',
      allowedOrigins: [],
      cli: { other: {} },
    },
    privateMarkets: [],
    resourceSettings: [],
  });
  expect(
    parseCliConfig({
      'linux-x64': { min_version: '1' },
      'win32-x64': { min_version: '1' },
      xepo: { 'linux-x64': { min_version: '2' }, note: 'x' },
      invalid: 'x',
    }),
  ).toEqual({ xepo: { 'linux-x64': { minVersion: '2' }, 'win32-x64': { minVersion: '1' } } });
  expect(
    parseResourceSettings([
      { resource_type: 'skill', custom_entry_enabled: 'true', custom_entry_mode: 'other' },
      { resource_type: 'unknown' },
      {
        resource_type: 'connector',
        custom_entry_enabled: true,
        custom_entry_mode: 'private_market',
      },
    ]),
  ).toEqual([
    { resourceType: 'skill', customEntryEnabled: false },
    { resourceType: 'connector', customEntryEnabled: true, customEntryMode: 'private_market' },
  ]);
  const iframe = (url: string, allowed_origins?: unknown[]) => ({
    resource_type: 'skill',
    iframe: { url, allowed_origins },
  });
  expect(
    parsePrivateMarkets([
      iframe('javascript:alert(1)'),
      iframe('https://one.example/market', ['', 3]),
      iframe('https://two.example'),
    ]),
  ).toEqual([
    {
      resourceType: 'skill',
      url: 'https://one.example/market',
      allowedOrigins: ['https://one.example'],
    },
  ]);
});
