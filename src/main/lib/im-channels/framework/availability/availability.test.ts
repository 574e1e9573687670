import { beforeEach, expect, it } from 'vitest';
import { getGateRegistry } from '#main/lib/config/gates/gate-registry.ts';
import { imChannelPolicySchema } from '#main/lib/remote-config/client-config/adapters/im-channel.ts';
import type { ChannelAvailability } from '#shared/im-channels/availability.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { openTestDatabase } from '#test/database.ts';
import { ImChannelAvailability } from './availability.ts';
import { readEnterprisePolicy } from './enterprise-policy.ts';
import { ServiceImChannelPolicy } from './service-policy.ts';
import { registerImChannelTeamsFeature, teamsGate } from './teams-gate.ts';

beforeEach(() => void openTestDatabase());

const isCurrent = () => true;
const policy = (version: number, updatedAt: number, ...denied: string[]) => ({
  version,
  updatedAt,
  policies: [
    { channelType: 'feishu', allowed: true },
    ...denied.map((channelType) => ({ channelType, allowed: false })),
  ],
});

it('keeps the latest policy of each organisation', async () => {
  const createPolicy = () => new ServiceImChannelPolicy({ now: () => 7, log });
  const service = createPolicy();
  const apply = service.handleIMChannelPolicyChange;
  expect(service.getIMChannelPolicyState()).toMatchObject({ ready: false, status: 'unavailable' });
  expect(service.getIMChannelPolicyState().deniedChannels).toContain('slack');
  expect(service.isDenied('slack')).toBe(false);

  const restored = () => {
    const next = createPolicy();
    next.restore('acme');
    return next.getIMChannelPolicyState();
  };
  await apply(policy(1, 100, 'slack', 'unheard_of'), { orgId: 'acme', isCurrent });
  expect(service.getIMChannelPolicyState()).toEqual({
    ready: true,
    status: 'denied',
    deniedChannels: ['slack'],
  });
  expect(restored()).toEqual({ ready: false, status: 'denied', deniedChannels: ['slack'] });

  const options = { writeCache: 'ifMissingOrNewer', orgId: 'acme', isCurrent } as const;
  await apply(policy(1, 100, 'tamblo_global'), options);
  expect(restored().deniedChannels).toEqual(['slack']);
  await apply(policy(1, 101, 'tamblo_global'), options);
  expect(restored().deniedChannels).toEqual(['tamblo-global']);

  await apply(policy(2, 200, 'lark'), { orgId: 'acme', isCurrent: () => false });
  expect(service.getIMChannelPolicyState().deniedChannels).toEqual(['tamblo-global']);
  await apply(null, { writeCache: false, orgId: 'acme', isCurrent });
  expect(service.getIMChannelPolicyState()).toEqual({
    ready: true,
    status: 'allowed',
    deniedChannels: [],
  });
  expect(restored().deniedChannels).toEqual(['tamblo-global']);
});

it('denies only what a policy denies, however little else it says', async () => {
  const service = new ServiceImChannelPolicy({ now: Date.now, log });
  const policies = [{ channelType: 'Slack', allowed: false }, { channelType: 'feishu' }];
  const delivered = imChannelPolicySchema.parse({ version: 1, policies });
  await service.handleIMChannelPolicyChange(delivered, { orgId: 'acme', isCurrent });
  expect(service.getIMChannelPolicyState().deniedChannels).toEqual(['slack']);
});

it('combines the policies into one state and one reason for each channel', async () => {
  const servicePolicy = new ServiceImChannelPolicy({ now: Date.now, log });
  const scope = { sourceId: '', accountId: '', sourceAuthorityKey: '' };
  let enterprise: Parameters<typeof readEnterprisePolicy>[0];
  let areAllChannelsEnabled = false;
  let isGateOpen = false;
  const availability = new ImChannelAvailability({
    servicePolicy,
    getEnterprisePolicy: () => readEnterprisePolicy(enterprise),
    areAllChannelsEnabled: () => areAllChannelsEnabled,
    getRules: (orgId) => ({
      isEnabled: (id) => id !== 'whatsapp',
      unhiddenPlatforms: ['weixin'],
      isOwnOrganization: orgId === 'maker',
      hasTambloBrand: orgId === 'branded',
      isCustomerProfile: false,
      isAllowed: () => true,
    }),
    getOrganizationId: () => 'acme',
    isRemoteGateOpen: () => isGateOpen,
  });
  const state = (): Partial<ChannelAvailability> => availability.getIMChannelAvailabilityState();
  const reasons = () =>
    ['slack', 'feishu', 'weixin'].map((id) => availability.getIMChannelUnavailableReason(id));

  expect(state()).toMatchObject({ ready: false, status: 'unavailable' });
  expect(reasons()).toEqual([undefined, undefined, undefined]);
  await servicePolicy.handleIMChannelPolicyChange(policy(1, 1, 'slack'), {
    orgId: 'acme',
    isCurrent,
  });
  enterprise = { phase: 'ready', scope, value: policy(1, 1, 'wechat') };
  expect(state()).toMatchObject({ status: 'denied', deniedChannels: ['slack', 'weixin'] });
  expect(reasons()).toEqual(['organization-disabled', undefined, 'enterprise-disabled']);
  enterprise = { phase: 'unavailable', scope };
  expect(state()).toMatchObject({
    enterprisePolicyStatus: 'unavailable',
    enterpriseDeniedChannels: ['weixin'],
  });
  expect(reasons()).toEqual(['organization-disabled', undefined, 'enterprise-policy-unavailable']);

  const offer = (id: string) => () => availability.assertChannelOffered(id);
  expect(offer('slack')).not.toThrow();
  expect(offer('whatsapp')).toThrow('IM_CHANNEL_FEATURE_DISABLED');
  expect(offer('wecom')).toThrow('IM_CHANNEL_FEATURE_DISABLED');
  expect(offer('msteams')).toThrow('MSTEAMS_FEATURE_DISABLED');
  isGateOpen = true;
  expect(offer('msteams')).not.toThrow();
  const hidden = (...args: Parameters<typeof availability.getHiddenImPlatformsForProduction>) =>
    [...availability.getHiddenImPlatformsForProduction(...args)].toSorted();
  expect(hidden('branded')).toEqual(['dorpa', 'msteams', 'tamblo', 'wecom', 'whatsapp']);
  expect(hidden('maker', { remoteVisiblePlatforms: ['msteams'] })).toEqual([
    'corp-tamblo',
    'wecom',
    'whatsapp',
  ]);

  areAllChannelsEnabled = true;
  expect(state()).toMatchObject({ ready: true, status: 'allowed', deniedChannels: [] });
  expect(reasons()).toEqual([undefined, undefined, undefined]);
  expect(offer('wecom')).not.toThrow();
  expect([...availability.getHiddenChannels()]).toEqual(['whatsapp']);
});

it('remembers whether Teams is offered', () => {
  const deliver = (value: unknown): void => {
    const registry = getGateRegistry();
    const scope = { isCurrent, orgId: undefined } as never;
    registry.unsealRegistry();
    registry.open(scope);
    registerImChannelTeamsFeature(scope);
    registry.seal({ isConfirmed: () => true, getValue: () => value, watch: () => {} });
  };
  deliver(1);
  expect(teamsGate.get()).toBe(false);
  deliver('true');
  expect(teamsGate.get()).toBe(true);
  deliver('maybe');
  registerImChannelTeamsFeature(undefined);
  expect(teamsGate.get()).toBe(true);
  deliver(false);
  expect(teamsGate.get()).toBe(false);
  getGateRegistry().unsealRegistry();
});
