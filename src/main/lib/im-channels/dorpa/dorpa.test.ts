import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { eventually } from '#test/eventually.ts';
import { type CategoryLogger, silentLogger } from '#shared/logger.ts';
import { TambloStandIn } from '../tamblo/test/tamblo-stand-in.ts';
import type { Presentation } from '../framework/plugins/reply-records.ts';
import { answerTo, startChannel, type StartedChannel } from '../test/start-channel.ts';
import { DorpaGateway } from './gateway/dorpa-gateway.ts';
import { extractNetworkCause } from '../framework/platform-adapter/network-cause.ts';
import { getReadableOsName } from './os-name.ts';
import { createDorpaChannel } from './plugin.ts';
import { topics } from './runtime/pushed-messages.ts';
import { DorpaStandIn } from './test/dorpa-stand-in.ts';

let service: DorpaStandIn;
let account: string | null;
let warn: ReturnType<typeof vi.fn<CategoryLogger['warn']>>;
let gateway: DorpaGateway;

beforeEach(async () => {
  service = await DorpaStandIn.start();
  account = 'account';
  warn = vi.fn<CategoryLogger['warn']>();
  gateway = new DorpaGateway({
    findBaseUrl: () => service.origin,
    getAccountToken: async () => account,
    requestWithAccessTokenRefresh: (token, send) => send(token),
    getMachineId: () => 'machine',
    getOsName: () => 'Linux',
    fetch,
    log: { ...silentLogger, warn },
  });
});
afterEach(() => service.close());

const requests = () => service.requests.map(({ method, path }) => `${method} ${path}`);

it('shares one binding, and forgets it with the account', async () => {
  await Promise.all([gateway.ensureGatewaySession(), gateway.ensureGatewaySession()]);
  expect(service.requests).toEqual([
    {
      method: 'POST',
      path: '/v1/bind',
      authorization: 'Bearer account',
      body: { machineId: 'machine', os: 'Linux' },
    },
  ]);
  // An answer for the account that has left must not serve the next one.
  gateway.forget();
  const late = gateway.ensureGatewaySession();
  gateway.forget();
  account = null;
  await late;
  await expect(gateway.ensureGatewaySession()).rejects.toThrow('DORPA_AUTH_REQUIRED:');
});

it.each([
  [{ accessToken: 't', expiresIn: 61 }, 2],
  [{ accessToken: 't', expireIn: 10, expiresIn: 3600 }, 3],
  [{ accessToken: 't' }, 2],
])('keeps the token of %j for its lifetime', async (body, expected) => {
  service.intercept = ({ path }) => (path.endsWith('/access-token') ? { body } : undefined);
  await gateway.getAccessToken();
  await gateway.getAccessToken();
  expect(service.requests).toHaveLength(expected);
});

it.each([
  [{ status: 500 }, 'Failed to get dorpa access token from gateway: 500'],
  [{ body: {} }, 'Dorpa gateway returned an empty Tamblo access token'],
])('reports that the gateway gives no token: %j', async (answer, message) => {
  service.intercept = ({ path }) => (path.endsWith('/access-token') ? answer : undefined);
  await expect(gateway.getAccessToken()).rejects.toThrow(message);
});

it.each([
  [401, 0],
  [500, 1],
])('removes the binding, whatever the gateway answers: %i', async (status, warnings) => {
  await gateway.ensureGatewaySession();
  service.intercept = ({ method }) => (method === 'DELETE' ? { status } : undefined);
  await gateway.unbindFromGateway();
  expect(warn).toHaveBeenCalledTimes(warnings);
  await gateway.unbindFromGateway();
  await gateway.ensureGatewaySession();
  expect(requests()).toEqual(['POST /v1/bind', 'DELETE /v1/bind', 'POST /v1/bind']);
});

it('excludes an account only if the gateway says clearly that it has no staff identity', async () => {
  const check = (status: number) => {
    service.intercept = () => ({ status });
    return gateway.checkStaffIdentityEligibility();
  };
  expect(await check(200)).toEqual({ eligible: true });
  expect(await check(500)).toEqual({ eligible: true });
  expect(await check(422)).toEqual({ eligible: false, reason: 'staff-identity-missing' });
  service.close();
  expect(await check(200)).toEqual({ eligible: true });
  account = null;
  expect(await check(200)).toEqual({ eligible: false, reason: 'auth-required' });
});

it.each([
  ['darwin', '23.4.0', 'macOS 14.4.0'],
  ['darwin', '19.6.0', 'macOS (19.6.0)'],
  ['win32', '10.0.22631', 'Windows 11 (10.0.22631)'],
  ['win32', '10.0.19045', 'Windows 10 (10.0.19045)'],
  ['linux', '6.1.0', 'Linux (6.1.0)'],
  ['openharmony', '5.0', 'openharmony (5.0)'],
])('names the system %s %s', (platform, version, name) => {
  expect(getReadableOsName({ platform, version })).toBe(name);
});

it('describes an error with its first five causes', () => {
  let error: unknown = 'cable';
  for (let level = 7; level > 0; level--) error = new Error(`e${level}`, { cause: error });
  expect(extractNetworkCause(error)).toBe('e1 -> e2 -> e3 -> e4 -> e5');
  const refused = Object.assign(new Error('refused', { cause: 'cable' }), {
    code: 'ECONNREFUSED',
    port: 0,
  });
  expect(extractNetworkCause(refused)).toBe('refused, code=ECONNREFUSED, port=0 -> cable');
  expect(extractNetworkCause({})).toBe('unknown');
});

describe('the running robot', () => {
  let tamblo: TambloStandIn;
  let channel: StartedChannel;
  let plugin: ReturnType<typeof createDorpaChannel>;

  beforeEach(async () => {
    tamblo = await TambloStandIn.start();
    service.platformOrigin = tamblo.origin;
    const { endpoints } = tamblo;
    plugin = createDorpaChannel({ loadGateway: async () => gateway, endpoints });
    channel = await startChannel(plugin, { enabled: true });
  });
  afterEach(async () => {
    await channel.stop();
    await tamblo.close();
  });

  it('welcomes an employee once, and knows who pressed a button', async () => {
    service.say('hello');
    service.say('again');
    await eventually(() => channel.received.length).toBe(2);
    const [message] = channel.received;
    expect(message).toMatchObject({
      conversation: { id: 'staff-ann', type: 'direct' },
      sender: { id: 'staff-ann', staffId: 'staff-ann' },
    });
    await eventually(() => tamblo.shown()).toEqual([expect.stringContaining('/new')]);

    const request = answerTo(message!, {
      kind: 'permission',
      requestId: 'call-1',
      title: 'Allow?',
      subject: 'ls',
      notes: '',
      actions: [],
    });
    const outcome = await plugin.message.adapter.sendFinal(request);
    const outTrackId = outcome.receipts[0]?.platformMessageId;
    const content = JSON.stringify({ cardPrivateData: { params: { action: 'allow' } } });
    const press = { type: 'actionCallback', outTrackId, userId: 'staff-ann', content };
    service.push('CALLBACK', topics.cardCallback, { ...press, type: 'opened' });
    service.push('CALLBACK', topics.cardCallback, JSON.stringify(press));
    await eventually(() => channel.presses).toEqual([
      { cardId: outTrackId, action: 'allow', userId: 'staff-ann', conversationId: 'staff-ann' },
    ]);
  });

  it('answers in the group in which it was asked', async () => {
    service.say('hello');
    await eventually(() => channel.received.length).toBe(1);
    const { target, ...answer } = answerTo(channel.received[0]!, 'Hi');
    const opaqueRoute = { ...target.opaqueRoute, conversationId: 'team', isDirect: false };
    await plugin.message.adapter.updateLive!({
      ...answer,
      target: { ...target, conversationId: 'team', conversationType: 'group', opaqueRoute },
      lane: 'turn',
      sequence: 1,
    });
    const [card] = tamblo.requests.filter(({ path }) => path.startsWith('/v1.0/card'));
    expect(card?.body).toMatchObject({ target: { type: 'group', openConversationId: 'team' } });
  });

  it('lets an answer go on below the tools that have run', async () => {
    service.say('hello');
    await eventually(() => channel.received.length).toBe(1);
    const show = (lane: string, presentation: string | Presentation) => {
      const answer = answerTo(channel.received[0]!, presentation);
      return plugin.message.adapter.updateLive!({ ...answer, lane, sequence: 1 });
    };
    await show('turn-2', 'Let me look.');
    const steps = [{ toolCallId: '1', toolName: 'Read', state: 'running' as const }];
    await show('turn-2:tools', { kind: 'tool-progress', status: 'running', steps });
    await show('turn-2', 'Let me look.\n\nHere it is.');
    const texts = tamblo.shown().filter((text) => !text.includes('/new'));
    expect(texts).toEqual(['Let me look.', expect.stringContaining('Read'), 'Here it is.']);
  });

  it('goes on with a long text where its delivery has failed', async () => {
    service.say('hello');
    await eventually(() => channel.received.length).toBe(1);
    await eventually(() => tamblo.shown()).toEqual([expect.stringContaining('/new')]);
    const paragraphs = ['a', 'b', 'c'].map((letter) => letter.repeat(17_000));
    const answer = {
      ...answerTo(channel.received[0]!, paragraphs.join('\n\n')),
      deliveryHints: { forcePlainText: true },
    };
    tamblo.intercept = () => (tamblo.shown().length > 2 ? { status: 500 } : undefined);
    expect(await plugin.message.adapter.sendFinal(answer)).toMatchObject({ status: 'failed' });
    tamblo.intercept = undefined;
    expect(await plugin.message.adapter.sendFinal(answer)).toMatchObject({ status: 'sent' });
    expect(tamblo.shown().slice(1)).toEqual(paragraphs);
  });

  it('binds again if the gateway no longer knows the session', async () => {
    service.endSessions();
    await eventually(() => channel.statuses.at(-1)).toBe('connecting');
    await expect.poll(() => channel.statuses.at(-1), { timeout: 15_000 }).toBe('connected');
    service.endSessions();
    expect(await gateway.getAccessToken()).toBe('open-token');
  });

  it('binds again after the binding was revoked', async () => {
    service.push('SYSTEM', topics.bindingRevoked, undefined);
    const countBindings = async () => {
      await gateway.ensureGatewaySession();
      return requests().filter((request) => request === 'POST /v1/bind').length;
    };
    await expect.poll(countBindings, { timeout: 15_000 }).toBe(2);
  });

  it('says once that it may not write growing answers', async () => {
    tamblo.intercept = ({ path }) =>
      path.startsWith('/v1.0/card')
        ? {
            status: 403,
            body: {
              message: 'Apply at https://open.test/apply',
              accessdenieddetail: { requiredScopes: ['Card.Streaming.Write'] },
            },
          }
        : undefined;
    service.say('hello');
    await eventually(() => channel.received.length).toBe(1);
    const answer = answerTo(channel.received[0]!, 'Hi');
    for (const lane of ['first', 'second']) {
      await plugin.message.adapter.updateLive!({ ...answer, lane, sequence: 1 });
    }
    await eventually(() => tamblo.shown().join()).toContain('https://open.test/apply');
    await plugin.message.adapter.sendFinal(answer);
    const notices = tamblo.shown().filter((text) => text.includes('Card.Streaming.Write'));
    expect(notices).toHaveLength(1);
    expect(tamblo.shown()).toContain('Hi');
  });
});
