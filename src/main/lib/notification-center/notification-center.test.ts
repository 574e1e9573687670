import { beforeAll, expect, onTestFinished, test } from 'vitest';
import { getGateRegistry } from '#main/lib/config/gates/gate-registry.ts';
import { connectComputer, setUpGateway } from '#main/lib/device-sync/gateway/test/test-gateway.ts';
import { getFeatureFlags } from '#main/lib/remote-config/page-flags.ts';
import { silentLogger as log } from '#shared/logger.ts';
import {
  type InboxMessage,
  inboxMessageSchema,
  stripEarlyCenterActions,
} from '#shared/notification-center/inbox.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { eventually } from '#test/eventually.ts';
import {
  captureNotificationCenterSubscriptionLease,
  registerNotificationCenterFeature,
} from './feature.ts';
import { NotificationCenter } from './notification-center.ts';
import { projectMessage } from './project-message.ts';

beforeAll(() => AppProfile.bootstrap(profileDefinition));

test('messages arrive at once or after a lost connection, and stay read', async () => {
  const account = await setUpGateway();
  const { backend, manager, api } = account;
  const gateway = await connectComputer(account);
  const open = () => {
    const center = new NotificationCenter({
      gateway,
      createSession: () => api,
      firstRetryMs: 1,
      log,
    });
    const stop = center.start(manager.getLocalIdentityStatus().scope!);
    onTestFinished(stop);
    return { center, stop, titles: () => center.list().map(({ contents }) => contents.en?.title) };
  };
  const { id } = backend.accounts.identities[0];
  const send = (title: string, pinnedUntil?: number) =>
    backend.inbox.send(id, { category: 'news', cards: { en: { title } }, pinnedUntil });

  send('Earlier');
  const { center, stop, titles } = open();
  await eventually(titles).toEqual(['Earlier']);
  send('Important', Date.now() + 60_000);
  await eventually(titles).toEqual(['Important', 'Earlier']);
  backend.faultInjector.arrange([{ path: '/api/v1/inbox', status: 500 }]);
  backend.sockets.cut();
  send('Now');
  await eventually(titles).toEqual(['Important', 'Now', 'Earlier']);
  expect(center.listPopups().map(({ contents }) => contents.en?.title)).toEqual([
    'Important',
    'Now',
  ]);
  await center.markRead(center.list().map((message) => message.id));
  expect(center.listPopups()).toEqual([]);
  stop();
  expect([center.isReady, center.list()]).toEqual([false, []]);

  const next = open();
  await eventually(next.titles).toEqual(['Important', 'Now', 'Earlier']);
  expect(next.center.list().every(({ readAt }) => readAt !== undefined)).toBe(true);
});

test('a new message does not wait for the retry of an earlier one', async () => {
  const account = await setUpGateway();
  const { backend, manager, api } = account;
  const gateway = await connectComputer(account);
  backend.faultInjector.arrange([{ path: '/api/v1/inbox', status: 403 }]);
  const createSession = () => api;
  const center = new NotificationCenter({ gateway, createSession, firstRetryMs: 600_000, log });
  onTestFinished(center.start(manager.getLocalIdentityStatus().scope!));
  const reads = () => backend.faultInjector.received.filter(({ path }) => path === '/api/v1/inbox');
  await eventually(() => reads().length).toBe(1);
  const { id } = backend.accounts.identities[0];
  backend.inbox.send(id, { category: 'news', cards: { en: { title: 'Now' } } });
  await eventually(() => center.list().length).toBe(1);
  expect(center.isReady).toBe(true);
});

test('only messages that can be shown are, and later kinds as unsupported', () => {
  const message = (fields: Partial<InboxMessage>): InboxMessage =>
    inboxMessageSchema.parse({
      messageId: 'a',
      channel: 'inbox',
      category: 'news',
      contentType: 'card',
      contentVersion: 1,
      contents: { 'zh-CN': { payload: '{"title":"一"}' }, 'ZH-cn': { payload: '{"title":"二"}' } },
      deliveredAt: 1,
      ...fields,
    });
  expect(projectMessage(message({}))).toEqual({
    id: 'a',
    category: 'news',
    deliveredAt: 1,
    contents: { 'zh-cn': { title: '二' } },
    unsupported: false,
  });
  expect(projectMessage(message({ contentVersion: 2 }))).toMatchObject({
    unsupported: true,
    contents: {},
  });
  for (const hidden of [
    { channel: 'email' },
    { revokedAt: 2 },
    { contents: { en: { payload: '{' } } },
    {
      contents: {
        en: {
          payload: JSON.stringify({
            title: 'a',
            pages: [{ text: '', actions: [{ label: 'a', url: 'file:///etc/passwd' }] }],
          }),
        },
      },
    },
  ])
    expect(projectMessage(message(hidden))).toBeUndefined();
});

test('only the last page of a card keeps its actions', () => {
  const pages = [{ text: 'a', actions: [] }, { actions: 'x' }, { actions: [1] }];
  expect(stripEarlyCenterActions({ pages })).toEqual({
    card: { pages: [{ text: 'a' }, {}, { actions: [1] }] },
    ignoredPages: 1,
  });
  expect(stripEarlyCenterActions('text')).toEqual({ card: 'text', ignoredPages: 0 });
});

test('pages learn when the inbox is another one, and their subscriptions end', () => {
  const registry = getGateRegistry();
  onTestFinished(() => registry.unsealRegistry());
  onTestFinished(registerNotificationCenterFeature());
  let value: unknown;
  const getAuthToken = async (): Promise<string> => '';
  const source = { userId: 'ann', clientVersion: '1', sourceKey: 'test', getAuthToken };
  registry.open({ ...source, isCurrent: () => true });
  registry.seal({
    isConfirmed: () => true,
    getValue: (_namespace, key) => (key === 'notification-center.enabled' ? value : undefined),
    watch: () => {},
  });
  const receive = (next: unknown): void => {
    value = next;
    registry.dispatch();
  };
  receive('true');
  expect(() => captureNotificationCenterSubscriptionLease()).toThrow('NOTIFICATION_DISABLED');
  receive(true);
  const { assertCurrent } = captureNotificationCenterSubscriptionLease();
  assertCurrent();
  expect(getFeatureFlags()).toMatchObject({
    notificationCenterEnabled: true,
    notificationCenterRevision: 1,
  });
  onTestFinished(() => void AppProfile.selectRuntimeMode('standard'));
  AppProfile.selectRuntimeMode('ecommerce');
  expect(getFeatureFlags()).toMatchObject({
    notificationCenterEnabled: false,
    notificationCenterRevision: 2,
  });
  expect(assertCurrent).toThrow('NOTIFICATION_CONTEXT_STALE');
});
