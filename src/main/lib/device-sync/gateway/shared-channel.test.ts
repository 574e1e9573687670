import { readdirSync, statSync, symlinkSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { encodePushPack } from '#shared/device-sync/push-pack.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { GatewayConnectionLease } from './gateway-connection.ts';
import type { GatewayConnection } from './gateway-connection.ts';
import { dispatchGatewayPush } from './push-dispatch.ts';
import { assertSharedChannelConnection, SharedChannel } from './shared-channel.ts';

const discovery = { url: 'https://gateway.test', publicKeyB64: 'key', keyId: 1 };
const ada: GatewayConnection = { userId: 'ada', orgId: null, appKey: 'app', role: 'pc', discovery };

function setUp(directory = temporaryDirectory()) {
  let connection: GatewayConnection | null = ada;
  const channel = new SharedChannel({
    gateway: {
      getGatewayConnectionLease: () =>
        connection && ({ deviceId: 'desk', connection } as GatewayConnectionLease),
      onClientRetired: () => () => {},
    },
    consumers: { spaces: { scope: 'office', streams: ['spaces'] } },
    getUserDataDirectory: () => directory,
    getAuthRealm: () => 'standard',
    getEnvironment: () => 'staging',
    log,
  });
  onTestFinished(() => channel.retire());
  const received: string[] = [];
  return {
    directory,
    channel,
    received,
    resolve: () => channel.resolveRuntime(ada, 'office'),
    use: (next: GatewayConnection | null) => (connection = next),
    follow: (onEvent = async (key: string) => void received.push(key)) =>
      channel.getSharedChannelSyncSdk('spaces').createChannelSyncClient({
        gatewayOptions: { ...ada, orgId: '' },
        onEvent: ({ eventKey }) => onEvent(eventKey),
      }),
  };
}

function push(...eventKeys: string[]): number {
  const event = { streamId: 'spaces', eventType: 'message', data: Buffer.from('x') };
  const payload = encodePushPack(eventKeys.map((eventKey) => ({ ...event, eventKey })));
  return dispatchGatewayPush({ mid: eventKeys.join(), payload }).status;
}

test('each event reaches its consumer once, also after a restart', async () => {
  const first = setUp();
  await first.channel.prepare('spaces');
  expect(push('a', 'b')).toBe(200);
  const handled: string[] = [];
  first.follow(async (key) => {
    if (key === 'b') throw new Error('busy');
    handled.push(key);
  });
  await eventually(() => handled).toEqual(['a']);
  await first.channel.retire();

  const second = setUp(first.directory);
  await second.channel.prepare('spaces');
  let failures = 1;
  second.follow(async (key) => {
    if (failures-- > 0) throw new Error('busy');
    second.received.push(key);
  });
  // It is tried again although no other event arrives.
  await eventually(() => second.received).toEqual(['b']);
  // The gateway repeats a push whose answer was lost.
  push('a', 'b');
  push('c');
  await eventually(() => second.received).toEqual(['b', 'c']);
});

test('an inbox belongs to one identity', async () => {
  const { directory, channel, resolve, use } = setUp();
  expect(resolve).toThrow('SYNC_SHARED_CHANNEL_NOT_PREPARED');
  const opening = channel.prepare('spaces');
  await Promise.resolve();
  expect(resolve).toThrow('SYNC_SHARED_CHANNEL_OPENING');
  await opening;
  const inbox = resolve();
  await channel.prepare('spaces');
  expect(resolve()).toBe(inbox);

  use({ ...ada, userId: 'bob' });
  expect(resolve).toThrow('SYNC_SHARED_CHANNEL_IDENTITY_MISMATCH');
  await channel.prepare('spaces');
  const parent = path.join(directory, 'data/shared-channel-sync');
  expect(readdirSync(parent)).toHaveLength(2);
  expect(statSync(parent).mode & 0o777).toBe(0o700);

  const closing = channel.retire();
  expect(channel.retire()).toBe(closing);
  expect(resolve).toThrow('SYNC_SHARED_CHANNEL_CLOSING');
  await closing;
  use(null);
  await expect(channel.prepare('spaces')).rejects.toThrow('SYNC_GATEWAY_LOGIN_REQUIRED');
});

test('an inbox that is given up while it opens is closed', async () => {
  const { channel, resolve } = setUp();
  const opening = channel.prepare('spaces');
  await Promise.resolve();
  await Promise.all([channel.retire(), opening]);
  expect(resolve).toThrow('SYNC_SHARED_CHANNEL_NOT_PREPARED');
  await channel.prepare('spaces');

  // Its file may still be in use.
  resolve().close = () => Promise.reject(new Error('disk'));
  await expect(channel.retire()).rejects.toThrow('SYNC_SHARED_CHANNEL_CLOSE_FAILED');
  expect(resolve).toThrow('SYNC_SHARED_CHANNEL_CLOSE_FAILED');
});

test('an inbox is never written through a link', async () => {
  const { directory, channel } = setUp();
  await channel.prepare('spaces');
  await channel.retire();
  const parent = path.join(directory, 'data/shared-channel-sync');
  const own = path.join(parent, readdirSync(parent)[0]!);
  await rm(own, { recursive: true });
  symlinkSync(temporaryDirectory(), own);
  await expect(channel.prepare('spaces')).rejects.toThrow('Not a directory');
});

test.each([
  ['nobody', null, 'SYNC_GATEWAY_LOGIN_REQUIRED'],
  ['another organisation', { ...ada, orgId: 'o' }, 'SYNC_GATEWAY_IDENTITY_MISMATCH'],
  ['another application', { ...ada, appKey: 'b' }, 'SYNC_GATEWAY_ENVIRONMENT_MISMATCH'],
  [
    'another key',
    { ...ada, discovery: { ...discovery, keyId: 2 } },
    'SYNC_GATEWAY_ENVIRONMENT_MISMATCH',
  ],
])('the connection of %s is refused', (_name, connection, code) => {
  const { keyId: _default, ...rest } = discovery;
  const expected = { ...ada, orgId: '', discovery: rest };
  expect(() => assertSharedChannelConnection(ada, expected)).not.toThrow();
  expect(() => assertSharedChannelConnection(connection, expected)).toThrow(code);
});
