import { expect, test } from 'vitest';
import { createTestCapabilities } from '#main/lib/capabilities/test/capabilities.ts';
import { CodedError } from '#shared/errors.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import { silentLogger } from '#shared/logger.ts';
import { startServer } from '#test/http-servers.ts';
import { ImChannelCapabilities } from './channel-capabilities.ts';
import type {
  ChannelConfig,
  ImChannelServices,
  RegistrationAnswer,
} from './im-channel-services.ts';
import { buildMaskedConfig } from './masked-config.ts';
import { WecomBotCreation } from './wecom-bot-creation.ts';

interface Answer {
  status?: number;
  type?: string;
  body: unknown;
}

async function openChannels() {
  const configs = new Map<string, ChannelConfig>([
    ['lark', { accessPolicy: 'open' }],
    ['tamblo', { accessPolicy: 'open', clientId: 'old', robotCode: 'old robot' }],
  ]);
  const started = new Map<string, string>();
  const admitted: string[] = [];
  const removed: string[] = [];
  const polls: [string, RegistrationAnswer][] = [];
  const answers: Answer[] = [];
  const requests: string[] = [];
  const logs: string[] = [];
  const record = (message: string, data?: unknown): void =>
    void logs.push(message + JSON.stringify(data));
  const log = { ...silentLogger, info: record, warn: record, error: record };
  const unused = (): never => {
    throw new Error('Not expected');
  };
  const services: ImChannelServices = {
    listChannelIds: () => [...configs.keys()],
    QR_SUPPORTED_CHANNELS: new Set(['tamblo', 'lark', 'feishu', 'wecom-bot']),
    PAIRING_SUPPORTED_CHANNELS: new Set(['lark']),
    isChannelHidden: (id) => id === 'hidden',
    getHiddenChannelError: (id) => `${id} is hidden`,
    rejectPolicyDeniedAction: (id) =>
      id === 'denied' ? { success: false, error: 'Denied' } : undefined,
    channelManager: {
      getPlugin: (id) => configs.get(id),
      restartChannel: async () => {},
      getStatus: () => 'connected',
      getConfig: (id) => configs.get(id),
      saveConfig: async (id, config) => void configs.set(id, config),
    },
    pairingManager: {
      findPendingBindingKey: () => undefined,
      findPendingName: (_channelId, _conversationId, senderId) =>
        senderId === 'eve' ? 'Eve Lee' : undefined,
      computeBindingKey: (...parts) => parts.join('/'),
      removePendingRequest: (_channelId, key) => void removed.push(key),
      broadcastPendingPairingUpdated() {},
      generatePairingCode: unused,
      async approvePendingRequest(_channelId, { senderId = '' }) {
        admitted.push(senderId);
        return { success: true };
      },
    },
    registrationCodes: {
      beginIdentityChannelRegistration: (id) => ({
        register: (code) => void started.set(id, code),
      }),
      acquireIdentityChannelRegistration(id, code) {
        if (started.get(id) !== code) throw new CodedError('IDENTITY_QR_REGISTRATION_STALE');
        return { check() {}, consume: () => void started.delete(id), release() {} };
      },
    },
    registrations: {
      tambloRegistrationInit: async () => ({ nonce: 'nonce' }),
      tambloRegistrationBegin: async () => ({
        device_code: 'code',
        verification_uri_complete: 'https://general.invalid',
        pc_verification_uri_complete: 'https://desktop.invalid',
      }),
      tambloRegistrationPoll: async () => ({ client_id: 'id', client_secret: 'key' }),
      startRegistration: unused,
      pollRegistration: unused,
      feishuRegistrationInit: async () => ({ supported_auth_methods: ['client_secret'] }),
      feishuRegistrationBegin: async () => ({
        device_code: 'code',
        verification_uri_complete: 'https://feishu.invalid/?code=1',
      }),
      async feishuRegistrationPoll(_code, brand) {
        const [expected, answer] = polls.shift()!;
        expect(brand).toBe(expected);
        return answer;
      },
    },
    weixin: {
      WEIXIN_DEFAULT_BASE_URL: '',
      collectLocalWeixinBotTokens: unused,
      fetchQRCode: unused,
      pollQRStatus: unused,
    },
    maskString: () => '***',
    refreshWecomMcpProvider: async () => {},
  };
  const port = await startServer((request, response) => {
    requests.push(request.url!);
    const { status = 200, type = 'application/json', body } = answers.shift()!;
    response.writeHead(status, { 'content-type': type }).end(JSON.stringify(body));
  });
  const address = `http://127.0.0.1:${port}`;
  const { call, user } = createTestCapabilities((context) =>
    new ImChannelCapabilities({
      getServices: async () => services,
      wecomBots: new WecomBotCreation({
        endpoints: () => ({ generate: `${address}/generate`, query: `${address}/query` }),
        getPlatCode: () => 'linux',
        fetch,
        log,
      }),
      registrationSource: 'NUVIK_WORK',
      appVersion: '1.2.3',
      t: createTranslator('en'),
      log,
    }).register(context),
  );
  const execute = (id: string, params: object) =>
    call(`nuvikwork.channels.${id}`, 'execute', { ...params });
  return { configs, admitted, removed, polls, answers, requests, logs, call, execute, user };
}

test('only the user admits a sender', async () => {
  const { admitted, removed, execute, user } = await openChannels();
  const approve = { action: 'approve', senderId: 'eve', conversationId: 'talk' };
  user.refuse();
  expect(await execute('lark.pairing', approve)).toMatchObject({ success: false });
  expect(await execute('lark.pairing', { action: 'generateCode' })).toMatchObject({
    success: false,
  });
  expect(admitted).toEqual([]);
  user.agree();
  expect(await execute('lark.pairing', approve)).toEqual({ success: true });
  expect(admitted).toEqual(['eve']);
  expect(user.questions[0]).toMatchObject({ details: [{ value: 'Eve Lee' }] });
  const { length: asked } = user.questions;
  const unknown = execute('lark.pairing', { ...approve, senderId: 'bob' });
  await expect(unknown).rejects.toThrow('no pending request');
  expect(user.questions).toHaveLength(asked);
  expect(await execute('lark.pairing', { ...approve, action: 'ignore' })).toMatchObject({
    success: true,
  });
  expect(removed).toEqual(['direct/eve//talk']);
});

test.each([
  ['hidden', { action: 'restart' }, 'hidden is hidden'],
  ['denied', { action: 'restart' }, 'Denied'],
  ['feishu', { action: 'restart' }, 'Channel "feishu" is not registered'],
  ['lark', {}, 'Missing params.action. Supported: restart, startQR, pollQR'],
  ['lark', { action: 'stop' }, 'Unknown action: stop. Supported: restart, startQR, pollQR'],
  ['dorpa', { action: 'startQR' }, 'Channel "dorpa" does not support QR code authentication'],
  ['wecom-bot', { action: 'pollQR' }, 'Missing params.scode for WeCom Bot QR poll'],
  ['feishu.pairing', {}, 'Channel "feishu" does not support pairing management'],
  ['lark.pairing', {}, 'Missing params.action. Supported: generateCode, approve, ignore'],
])('refuses %s %j', async (id, params, error) => {
  const { execute } = await openChannels();
  expect(await execute(id, params)).toEqual({ success: false, error });
});

test('a code sign-in has the defaults of its service, and Lark accounts are asked for there', async () => {
  const { configs, polls, execute } = await openChannels();
  expect((await execute('tamblo', { action: 'startQR' })).data).toMatchObject({
    verificationUrl: 'https://desktop.invalid',
    pollInterval: 5,
    expireIn: 7200,
  });
  expect((await execute('lark', { action: 'startQR' })).data).toMatchObject({
    channelId: 'lark',
    verificationUrl: 'https://feishu.invalid/?code=1&from=nuvikwork&lpv=1.2.3',
    expireIn: 600,
  });
  const poll = () => execute('lark', { action: 'pollQR', deviceCode: 'code' });
  const incomplete = { client_id: 'id', user_info: { tenant_brand: 'lark' } };
  polls.push(['feishu', { error: 'authorization_pending' }]);
  expect(await poll()).toMatchObject({ data: { status: 'pending' } });
  polls.push(['feishu', incomplete], ['lark', incomplete]);
  expect(await poll()).toMatchObject({ error: expect.stringContaining('incomplete') });
  polls.push(['feishu', incomplete], ['lark', { client_id: 'id', client_secret: 'key' }]);
  expect(await poll()).toMatchObject({ data: { status: 'success' } });
  expect(configs.get('lark')).toEqual({
    accessPolicy: 'open',
    appId: 'id',
    appSecret: 'key',
    enabled: true,
  });
});

test('only a code that was started here connects a channel, and nothing of its old account stays', async () => {
  const { configs, execute } = await openChannels();
  const poll = (deviceCode: string) => execute('tamblo', { action: 'pollQR', deviceCode });
  await execute('tamblo', { action: 'startQR' });
  // A web page may have given the agent this code, and its owner would write to the user's agent.
  expect(await poll('foreign')).toMatchObject({
    error: expect.stringContaining('was not started here'),
  });
  expect(configs.get('tamblo')).toMatchObject({ clientId: 'old' });
  expect(await poll('code')).toMatchObject({ success: true });
  expect(configs.get('tamblo')).toEqual({
    accessPolicy: 'open',
    clientId: 'id',
    clientSecret: 'key',
    enabled: true,
  });
  expect(await poll('code')).toMatchObject({ success: false });
});

test('a WeCom bot is stored once it is complete, and its secret is never shown', async () => {
  const { configs, answers, requests, logs, execute } = await openChannels();
  answers.push({ body: { data: { scode: 'a b', auth_url: 'https://scan.invalid' } } });
  expect(await execute('wecom-bot', { action: 'startQR' })).toMatchObject({
    data: { scode: 'a b' },
  });
  const poll = () => execute('wecom-bot', { action: 'pollQR', scode: 'a b' });
  answers.push({ body: '<html>', type: 'text/html' });
  expect(await poll()).toMatchObject({
    error: expect.stringContaining('content-type "text/html" (HTTP 200)'),
  });
  answers.push({ body: {}, status: 502 });
  expect(await poll()).toMatchObject({ error: 'QR poll failed: HTTP 502' });
  answers.push({ body: { data: { status: 'success', bot_info: { botid: 'bot' } } } });
  expect(await poll()).toMatchObject({ error: 'QR scan succeeded but missing bot info' });
  answers.push({ body: { data: { status: 'waiting' } } });
  expect(await poll()).toMatchObject({ data: { status: 'pending' } });
  expect(configs.has('wecom-bot')).toBe(false);
  const bot = { botid: 'bot-123456789', secret: 'hush' };
  answers.push({ body: { data: { status: 'success', bot_info: bot } } });
  const done = await poll();
  expect(done).toMatchObject({ success: true, data: { botId: 'bot-123456789' } });
  expect(configs.get('wecom-bot')).toMatchObject({ enabled: true, secret: 'hush' });
  expect(JSON.stringify([done, logs])).not.toMatch(/hush|a b|a\+b|a%20b/);
  expect(requests.slice(0, 2)).toEqual([
    '/generate?source=devizovev&plat=linux',
    '/query?scode=a+b',
  ]);
});

test.each([
  [
    'tamblo',
    { clientId: 'id', clientSecret: 'key' },
    { clientSecret: '***', accessPolicy: 'pairing' },
  ],
  ['lark', { appSecret: 'key' }, { appId: null, appSecret: '***', messageType: 'card' }],
  ['weixin', { botToken: 'key' }, { hasToken: true, accessPolicy: 'open' }],
  ['dorpa', { enabled: true, token: 'key' }, { enabled: true }],
])('masks the secrets of %s', (id, config, expected) => {
  const masked = buildMaskedConfig(id, config, () => '***');
  expect(masked).toMatchObject(expected);
  expect(JSON.stringify(masked)).not.toContain('key');
});
