import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { installLocalIdentitySource } from '#main/auth/identity/scope.ts';
import { delay } from '#shared/async/abort.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { installTestIdentity, testIdentityScope } from '#test/identity.ts';
import { captureIdentityChannelContext, requireIdentityChannelContext } from './channel-context.ts';
import { IdentityConnectorCloseError, IdentityConnectorLifecycle } from './connector-lifecycle.ts';
import { ChannelIdentityActivation } from '../runtime/identity-activation.ts';
import { bindAsyncChatIdentityCallback } from './paused-identity.ts';
import { ChannelRegistrations } from '../configuration/registrations.ts';

let revision = 1;
const configs = { getRevision: () => revision };

beforeEach(() => {
  onTestFinished(installTestIdentity());
  revision = 1;
});

it('runs work in a context until the settings, the start or the identity change', () => {
  let isStarted = true;
  const capture = () => captureIdentityChannelContext('slack', () => isStarted, configs);
  const context = capture();
  expect(context.run(() => requireIdentityChannelContext('slack'))).toBe(context);
  expect(() => context.run(() => requireIdentityChannelContext('feishu'))).toThrow(
    'IDENTITY_CHANNEL_CONTEXT_REQUIRED',
  );
  revision = 2;
  expect(() => context.run(() => {})).toThrow('IDENTITY_CHANNEL_CONFIG_STALE');
  const next = capture();
  isStarted = false;
  expect(() => next.run(() => {})).toThrow('IDENTITY_CHANNEL_GENERATION_STALE');
  const signOut = installTestIdentity('bob');
  expect(next.isCurrent()).toBe(false);
  expect(() => next.run(() => {})).toThrow('IDENTITY_SCOPE_STALE');
  signOut();
});

it('binds a registration to its time, its identity and one poll at a time', () => {
  let now = 0;
  const registrations = new ChannelRegistrations({ configs, now: () => now });
  const acquire = (code = 'code') =>
    registrations.acquireIdentityChannelRegistration('weixin', code);
  const begin = (ttlSeconds: number) =>
    registrations.beginIdentityChannelRegistration('weixin').register('code', ttlSeconds);

  begin(60);
  expect(() => acquire('another')).toThrow('IDENTITY_QR_REGISTRATION_STALE');
  const poll = acquire();
  expect(() => acquire()).toThrow('IDENTITY_QR_POLL_IN_PROGRESS');
  poll.release();
  acquire().consume();
  expect(() => acquire()).toThrow('IDENTITY_QR_REGISTRATION_STALE');

  for (const [ttlSeconds, limit] of [
    [0, 1],
    [10_000, 7200],
  ] as const) {
    begin(ttlSeconds);
    now += limit * 1000 - 1;
    acquire().release();
    now += 1;
    expect(() => acquire()).toThrow('IDENTITY_QR_REGISTRATION_STALE');
  }

  begin(60);
  revision = 2;
  expect(() => acquire()).toThrow('IDENTITY_CHANNEL_CONFIG_STALE');
  begin(60);
  const signOut = installTestIdentity('bob');
  expect(() => acquire()).toThrow('IDENTITY_QR_REGISTRATION_STALE');
  signOut();
});

it('activates the last of several identities, after everything is closed', async () => {
  const events: string[] = [];
  let failures = 0;
  const lifecycle = new IdentityConnectorLifecycle({
    clearProjection: () => void events.push('clear'),
    deactivate() {
      events.push('close');
      if (failures-- > 0) throw new Error('hangs');
      return delay(1);
    },
    activate: ({ activationId }) => void events.push(activationId),
  });
  await Promise.all([
    lifecycle.update(testIdentityScope('ann')),
    lifecycle.update(testIdentityScope('bob')),
  ]);
  await lifecycle.update(null);
  expect(events).toEqual(['clear', 'close', 'clear', 'close', 'activation-bob', 'clear', 'close']);

  events.length = 0;
  failures = 1;
  const failed = lifecycle.update(testIdentityScope('ann'));
  await expect(failed).rejects.toBeInstanceOf(IdentityConnectorCloseError);
  await lifecycle.update(testIdentityScope('ann'));
  expect(events).toEqual(['clear', 'close', 'clear', 'close', 'close', 'activation-ann']);
});

it('closes the connections even if something else of the identity fails', async () => {
  const events: string[] = [];
  const record = (event: string) => async () => void events.push(event);
  const fail = (): never => {
    throw new Error('broken');
  };
  const activation = new ChannelIdentityActivation({
    channelManager: {
      getPlugin: () => null,
      getRegisteredIds: () => [],
      invalidateIdentityProjection: () => void events.push('forget settings'),
      reconnectEarly() {},
      startAll: record('start'),
      stopAll: record('stop'),
      waitForIdentityShutdown: record('wait'),
    },
    whenBusinessAvailable: async () => {},
    prepareConfigs: async () => fail(),
    startCompanions: () => fail,
    invalidations: [fail, () => void events.push('forget chats')],
    log,
  });
  await activation.activate(testIdentityScope());
  await activation.stopChannelIdentityRuntimes();
  expect(events).toEqual(['start', 'forget chats', 'forget settings', 'stop', 'wait']);
});

it('holds callbacks back while the identity is paused', async () => {
  const ann = testIdentityScope('ann');
  let resume = (): void => {};
  const resumed = new Promise<void>((resolve) => (resume = resolve));
  let isPaused = true;
  onTestFinished(
    installLocalIdentitySource({
      get activeScope() {
        return isPaused ? undefined : ann;
      },
      get pausedScope() {
        return isPaused ? ann : undefined;
      },
      requireScope: () => ann,
      waitForScope: () => resumed,
    }),
  );
  const calls: string[] = [];
  const callback = bindAsyncChatIdentityCallback(ann, (text: string) => calls.push(text));
  const call = callback('hello');
  await delay(1);
  expect(calls).toEqual([]);
  isPaused = false;
  resume();
  expect(await call).toBe(1);
  const stale = bindAsyncChatIdentityCallback(testIdentityScope('bob'), () => calls.push('late'));
  await expect(stale()).rejects.toThrow('IDENTITY_SCOPE_STALE');
  expect(calls).toEqual(['hello']);
});
