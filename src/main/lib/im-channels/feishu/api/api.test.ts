import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { type CategoryLogger, silentLogger } from '#shared/logger.ts';
import { probeFeishuWsEndpoint } from '../connection/endpoint-probe.ts';
import { startWsZombieDetector } from '../connection/zombie-detector.ts';
import { chunkText } from '../replies/chunk-text.ts';
import { FeishuStandIn } from '../test/feishu-stand-in.ts';
import { feishuAddressesAt } from './addresses.ts';
import { feishuGetBotInfo } from './bot-info.ts';
import { FeishuApi } from './feishu-api.ts';
import { FeishuMessages } from './messages.ts';
import { FeishuUserNames } from './user-names.ts';

let feishu: FeishuStandIn;
const createApi = (appSecret = feishu.appSecret, log = silentLogger): FeishuApi =>
  new FeishuApi({
    brand: 'feishu',
    appId: feishu.appId,
    appSecret,
    addresses: feishuAddressesAt(feishu.origin),
    fetch,
    log,
  });

beforeEach(async () => {
  feishu = await FeishuStandIn.start();
  onTestFinished(() => feishu.close());
});

it('uses a token until its last minute, and only with the credentials that it belongs to', async () => {
  const answer = (expire: number) => ({ body: { code: 0, tenant_access_token: 't', expire } });
  const api = createApi();
  feishu.intercept = () => answer(60);
  await api.getTenantToken();
  feishu.intercept = () => answer(62);
  await api.getTenantToken();
  await api.getTenantToken();
  expect(feishu.requests).toHaveLength(2);

  feishu.intercept = undefined;
  await expect(createApi('old').getTenantToken()).rejects.toThrow(
    'Tenant token error: wrong secret',
  );
  feishu.intercept = () => ({ status: 502, body: {} });
  await expect(createApi().getTenantToken()).rejects.toThrow('Failed to get tenant token: 502');
});

it.each([
  [{ name: 'Ann', en_name: 'Annie' }, 'Ann'],
  [{ name: 'Ann', i18n_name: { zh_cn: '安' } }, '安'],
  [{ i18n_name: { en_us: 'Ann' } }, 'Ann'],
])('reads the name of %j', async (user, expected) => {
  feishu.intercept = ({ path }) => {
    if (path.includes('basic_batch')) return { body: { code: 403, msg: 'x'.repeat(300) } };
    return path.includes('/contact/') ? { body: { code: 0, data: { user } } } : undefined;
  };
  const warn = vi.fn<CategoryLogger['warn']>();
  const names = new FeishuUserNames(createApi(undefined, { ...silentLogger, warn }));
  expect(await names.get('ou_1234567890abcdef')).toBe(expected);
  expect(JSON.stringify(warn.mock.calls)).not.toContain('ou_1234567890');
});

it('knows whether a message to a user was refused or may have been sent', async () => {
  const messages = new FeishuMessages(createApi());
  const send = () => messages.sendFeishuProactiveUserText({ receiveId: 'ou_ann' }, 'Hello');
  expect(await send()).toMatchObject({ ok: true });
  feishu.intercept = () => ({ body: { code: 230013, msg: 'no permission' } });
  expect(await send()).toEqual({
    ok: false,
    error: 'Proactive user message API error: no permission',
  });
  feishu.intercept = () => 'hang up';
  await expect(send()).rejects.toThrow('Feishu proactive user delivery outcome is unknown');
  expect(await messages.sendProactiveMessage('oc_1', 'Hello')).toMatchObject({ ok: false });
  expect(await feishuGetBotInfo(createApi())).toBeNull();
});

it('writes to the chat if the message to answer was recalled', async () => {
  feishu.intercept = ({ path }) =>
    path.endsWith('/reply')
      ? { status: 400, body: { code: 230011, msg: 'The message was withdrawn' } }
      : undefined;
  const target = { chatId: 'oc_1', replyToMessageId: 'om_1' };
  const message = { type: 'text', content: { text: 'Hello' } } as const;
  expect(await new FeishuMessages(createApi()).answer(target, message)).toMatchObject({ ok: true });
  expect(feishu.messages).toMatchObject([{ chatId: 'oc_1' }]);
});

it('tells whether the platform offers a connection', async () => {
  const probe = () =>
    probeFeishuWsEndpoint({
      appId: feishu.appId,
      appSecret: feishu.appSecret,
      addresses: feishuAddressesAt(feishu.origin),
    });
  expect(await probe()).toEqual({ ok: true, status: 200 });
  feishu.intercept = () => ({ status: 503, body: Buffer.from('x'.repeat(600)) });
  expect(await probe()).toEqual({ ok: false, status: 503, body: 'x'.repeat(500) });
  feishu.close();
  expect(await probe()).toMatchObject({ connectionError: expect.stringContaining('code=') });
});

it.each([
  ['nothing', '   ', []],
  ['one long word', 'a'.repeat(4001), ['a'.repeat(4000), 'a']],
  ['no emoji', `${'a'.repeat(3999)}🙂`, ['a'.repeat(3999), '🙂']],
  [
    'lines',
    `${'a b'.repeat(1000)}\nc ${'d'.repeat(2000)}`,
    ['a b'.repeat(1000), `c ${'d'.repeat(2000)}`],
  ],
  [
    'one line after a break',
    `\n${'a'.repeat(2000)} ${'b'.repeat(3000)}`,
    [`\n${'a'.repeat(2000)}`, 'b'.repeat(3000)],
  ],
])('splits %s', (_name, text, chunks) => {
  expect(chunkText(text)).toEqual(chunks);
});

it('repeats the alarm about a silent connection once per threshold', () => {
  const minute = 60_000;
  const alarms: number[] = [];
  let time = 0;
  let check = (): void => {};
  const detector = startWsZombieDetector({
    isActive: () => true,
    getLastAliveAt: () => 0,
    onZombie: (silentMs) => alarms.push(silentMs / minute),
    now: () => time,
    schedule(work) {
      check = work;
      return () => {};
    },
  });
  for (; time <= 15 * minute; time += minute / 2) check();
  detector.stop();
  time = 60 * minute;
  check();
  expect(alarms).toEqual([5, 10, 15]);
});
