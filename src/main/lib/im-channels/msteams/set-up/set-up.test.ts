import { afterEach, beforeEach, expect, it } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import type { ChannelConfig } from '../../framework/plugins/channel-plugin.ts';
import { teamsBot, TeamsGatewayStandIn } from '../test/teams-gateway-stand-in.ts';
import { TeamsSetUp, type TeamsSettings } from './teams-set-up.ts';

let gateway: TeamsGatewayStandIn;
let config: ChannelConfig | undefined;
let password: string | undefined;
let ownGateway: string | undefined;
beforeEach(async () => {
  gateway = await TeamsGatewayStandIn.start();
  [config, password, ownGateway] = [undefined, undefined, undefined];
});
afterEach(() => gateway.close());

const setUp = new TeamsSetUp({
  channels: { getConfig: () => config, saveConfig: async (_id, saved) => (config = saved) },
  password: { load: async () => password, save: async (entered) => void (password = entered) },
  getAccountToken: async () => 'account',
  getInstanceId: () => 'computer-1',
  findDeploymentGateway: () => ownGateway,
  fetch,
  log: silentLogger,
});
const save = (settings: Partial<TeamsSettings> = {}) =>
  setUp.save({
    enabled: true,
    appId: teamsBot.appId,
    credentialTenantId: teamsBot.tenantId,
    appPassword: teamsBot.appPassword,
    autoApproveGroupAdmission: false,
    ...settings,
  });

it('asks before it sends anything to a typed gateway, and then checks the bot there', async () => {
  const gatewayUrl = `${gateway.origin}/`;
  const { host } = new URL(gateway.origin);
  expect(await save({ gatewayUrl })).toMatchObject({ success: false, gatewayToAccept: host });
  expect([gateway.requests, config, password]).toEqual([[], undefined, undefined]);

  gateway.registrationErrors = [{ errorCode: 'BOT_ALREADY_CLAIMED' }];
  const accepted = { gatewayUrl, acceptedGateway: host };
  expect(await save(accepted)).toMatchObject({
    error: expect.stringContaining('Another computer'),
  });
  gateway.registrationErrors = [];
  expect(await save(accepted)).toEqual({ success: true });
  expect(config).toMatchObject({ appId: 'app-1', gatewayUrl: gateway.origin });
  expect(password).toBe('secret-1');
  expect(await setUp.read()).toMatchObject({ enabled: true, hasPassword: true });
  // The accepted gateway needs no second question.
  const kept = { appPassword: undefined, keepExistingPassword: true };
  expect(await save({ gatewayUrl, ...kept })).toEqual({ success: true });
  expect(await save({ gatewayUrl: 'http://gateway.example' })).toMatchObject({
    error: expect.stringContaining('https://'),
  });
});

it('says that the deployment has no gateway, or which address Microsoft needs', async () => {
  const unavailable = { unavailableReason: expect.stringContaining('has no gateway') };
  expect(await setUp.describe()).toEqual(unavailable);
  expect(await save()).toMatchObject({ error: expect.stringContaining('has no gateway') });
  ownGateway = gateway.origin;
  const messagingEndpoint = `${gateway.origin}/v1/teams/messages`;
  expect(await setUp.describe()).toEqual({ messagingEndpoint });
  expect(await setUp.describe(gateway.origin)).toEqual({ messagingEndpoint });
  gateway.answer('GET /health', 501);
  expect(await setUp.describe()).toEqual(unavailable);
  // Nobody must be kept from switching the channel off.
  ownGateway = undefined;
  expect(await save({ enabled: false, appPassword: '' })).toEqual({ success: true });
});
