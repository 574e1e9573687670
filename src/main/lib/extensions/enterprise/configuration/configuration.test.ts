import { expect, test } from 'vitest';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import {
  type MarketplaceConfig,
  SsoTicketUnavailableError,
} from '../../organization/organization-api-client.ts';
import { EnterpriseMarketAuth } from './market-auth-context.ts';
import { resolvePrivateMarketIframes } from './market-frames.ts';
import { MarketplaceConfiguration } from './marketplace-configuration.ts';
import { ZrvReauthentication } from './zrv-reauthentication.ts';

const config: MarketplaceConfig = {
  enterprise: {
    enabled: true,
    webUrl: 'https://market.example/home',
    allowedOrigins: [],
    cli: {},
    mcp: '{"mcpServers":{"crm":{"url":"https://crm.example","headers":{"k":"s3cret"}}}}',
  },
  privateMarkets: [],
  resourceSettings: [
    { resourceType: 'skill', customEntryEnabled: true, customEntryNameI18n: { en: 'Our skills' } },
  ],
};

test('the configuration is there without a connection, but never its secrets', async () => {
  openTestDatabase();
  let isOnline = true;
  const configuration = new MarketplaceConfiguration({
    organizationId: () => 'org',
    captureGuard: () => () => {},
    fetch: async () => {
      if (isOnline) return config;
      throw new Error('offline');
    },
    captureOwner: () => testIdentityScope(),
    log,
  });
  await runWithTestIdentity(async () => {
    const online = await configuration.fetchEnterpriseEntryModes();
    expect(online.skill).toMatchObject({ customEntryEnabled: true });
    isOnline = false;
    expect(await configuration.fetchEnterpriseEntryModes()).toEqual(online);
    expect(configuration.loadMarketplaceConfigCache('other')).toBeNull();
  });
  const stored = getDatabase().$client.prepare('SELECT * FROM app_settings').all();
  expect(JSON.stringify(stored)).not.toContain('s3cret');
  await runWithTestIdentity(async () => {
    expect(configuration.loadMarketplaceConfigCache('org')).toBeNull();
  }, 'other');
});

test('private markets replace the organisation’s market', () => {
  const frame = { url: 'https://market.example/home', allowedOrigins: ['https://market.example'] };
  expect(resolvePrivateMarketIframes(config)).toEqual({
    skill: frame,
    plugin: frame,
    connector: frame,
    expertKit: frame,
  });
  const privateMarket = (url: string) => ({
    ...config,
    privateMarkets: [
      { resourceType: 'skill' as const, url, allowedOrigins: ['https://a.example/x'] },
    ],
  });
  expect(resolvePrivateMarketIframes(privateMarket('https://a.example/'))).toEqual({
    skill: { url: 'https://a.example/', allowedOrigins: ['https://a.example'] },
  });
  for (const url of ['http://a.example/', 'javascript:alert(1)', 'https://user:pw@a.example/']) {
    expect(resolvePrivateMarketIframes(privateMarket(url))).toEqual({});
  }
});

test('a market that cannot sign in leaves the user signed in', async () => {
  const state = { generation: 1, calibration: 'success' as const, logout: 'aborted' as const };
  const reauthentication = new ZrvReauthentication();
  const accounts = {
    getUser: () => ({ id: 'user', orgId: 'torvane' }) as never,
    getAuthSessionGeneration: () => state.generation,
    ensureFreshAccessToken: async () => 'token',
    isIdentityCalibrated: () => true,
    calibrateIdentity: async () => state.calibration,
  };
  const auth = new EnterpriseMarketAuth({
    accounts: () => accounts,
    forceLogout: { executeForceLogout: async () => state.logout },
    reauthentication,
    log,
  });
  const { context, error } = await auth.prepareEnterpriseMarketAuthContext();
  expect([error, context.accountId]).toEqual([null, 'user']);
  const refused = new SsoTicketUnavailableError('zrv', 'connector_connection_not_found');
  expect(await auth.handleEnterpriseMarketAuthError(context, refused)).toBe(
    'MARKET_AUTH_UNAVAILABLE',
  );
  const other = new SsoTicketUnavailableError('erp', 'connector_connection_not_found');
  expect(await auth.handleEnterpriseMarketAuthError(context, other)).toBeNull();
  expect(await auth.requestEnterpriseMarketRelogin(context)).toBe('AUTH_CONTEXT_CHANGED');
  expect(reauthentication.isRequired).toBe(false);
  state.generation = 2;
  expect(await auth.handleEnterpriseMarketAuthError(context, refused)).toBe('AUTH_CONTEXT_CHANGED');
});
