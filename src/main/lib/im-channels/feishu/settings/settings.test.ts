import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { testIdentityScope } from '#test/identity.ts';
import type { ChannelConfig } from '../../framework/plugins/channel-plugin.ts';
import { feishuAddressesAt } from '../api/addresses.ts';
import { FeishuStandIn } from '../test/feishu-stand-in.ts';
import { FeishuChannelConfigurationService } from './channel-configuration-service.ts';
import { FeishuRegistration } from './registration.ts';
import { FeishuRegistrationClient } from './registration-client.ts';

let stored: ChannelConfig | undefined;
let restarts: number;

const createService = (isShared = false): FeishuChannelConfigurationService =>
  new FeishuChannelConfigurationService({
    captureOwner: () => (isShared ? undefined : testIdentityScope()),
    channelManager: {
      getConfig: () => stored,
      async saveConfig(_channelId, config) {
        stored = config;
        restarts++;
      },
      async saveConfigOnly(_channelId, config) {
        stored = config;
      },
    },
  });

beforeEach(() => {
  stored = undefined;
  restarts = 0;
});

const input = { enabled: true, appId: 'cli_1', appSecret: 'secret', accessPolicy: 'open' } as const;

it('shows the secret masked, and keeps the stored one when the mask comes back', async () => {
  const service = createService();
  expect(service.getConfig('lark')).toBeNull();
  stored = { ...input, dmPolicy: 'open', allowFrom: ['ann'], messageType: 'text', botName: 'Bot' };
  const view = service.getConfig('lark')!;
  expect(view).toEqual({ ...input, appSecret: '••••••', messageType: 'text', botName: 'Bot' });

  const { appSecret } = view;
  await service.save('lark', { ...input, appSecret, accessPolicy: 'pairing' });
  const expected = { ...input, accessPolicy: 'pairing', messageType: 'card', botName: 'Bot' };
  expect(stored).toEqual(expected);
  expect(service.getConfig('feishu')).not.toHaveProperty('messageType');

  // The settings can vanish, or become unreadable, while a page shows them.
  stored = undefined;
  await expect(service.save('lark', { ...input, appSecret })).rejects.toThrow(
    'FEISHU_SECRET_MISSING',
  );
  expect(stored).toBeUndefined();
});

it('restarts a channel of an installation without identities only if its connection changes', async () => {
  const service = createService(true);
  await service.save('feishu', input);
  await service.save('feishu', { ...input, accessPolicy: 'pairing' });
  expect(restarts).toBe(1);
  await service.save('feishu', { ...input, enabled: false });
  expect(restarts).toBe(2);
});

it('sets the channel up for a user who scans the code', async () => {
  const feishu = await FeishuStandIn.start();
  onTestFinished(() => feishu.close());
  const steps: string[] = [];
  const registration = new FeishuRegistration({
    client: new FeishuRegistrationClient({ getAddresses: () => feishuAddressesAt(feishu.origin) }),
    settings: createService(),
    registrations: {
      beginIdentityChannelRegistration: () => ({
        check() {},
        register: (code, seconds) => void steps.push(`${code} for ${seconds} s`),
      }),
      acquireIdentityChannelRegistration: () => ({
        check() {},
        consume: () => void steps.push('used'),
        release() {},
      }),
    },
  });
  const poll = async (channelId: 'feishu' | 'lark', answer: object) => {
    feishu.registration = answer;
    return registration.poll(channelId, 'device', 'open');
  };

  const begun = await registration.start('feishu');
  expect(begun).toMatchObject({ deviceCode: 'device', pollInterval: 3, expireIn: 600 });
  expect(begun.verificationUrl).toMatch(/\?code=1&from=nuvikwork&lpv=\S+$/);
  expect(await poll('feishu', { error: 'authorization_pending' })).toEqual({ status: 'waiting' });
  expect(await poll('feishu', { error: 'slow_down' })).toMatchObject({ pollInterval: 10 });
  expect(await poll('feishu', { error: 'access_denied' })).toEqual({ status: 'denied' });
  expect(await poll('feishu', { error: 'expired_token' })).toEqual({ status: 'expired' });
  const larkAccount = { client_id: 'cli_2', user_info: { tenant_brand: 'lark' } };
  expect(await poll('feishu', larkAccount)).toMatchObject({
    error: expect.stringContaining('Lark'),
  });
  expect(stored).toBeUndefined();

  const robot = { client_id: 'cli_2', client_secret: 'new' };
  expect(await poll('feishu', robot)).toEqual({ status: 'confirmed' });
  expect(stored).toMatchObject({ enabled: true, appId: 'cli_2', appSecret: 'new' });
  expect(steps).toEqual(['device for 600 s', 'used']);
});
