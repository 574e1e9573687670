import { expect, onTestFinished, test, vi } from 'vitest';
import { Emitter } from '#shared/async/emitter.ts';
import type { ConnectionView, DeviceView } from '#shared/device-sync/gateway-frames.ts';
import {
  decodeDeviceView,
  DEVICE_EVENT,
  DEVICE_STREAM,
  encodeDeviceView,
  encodePushPack,
} from '#shared/device-sync/push-pack.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { followDeviceStream, onRemoteTaskDeviceChanged } from './device-changes.ts';
import type { DeviceGateway } from './device-gateway.ts';
import { DeviceManagement } from './device-management.ts';
import {
  getDeviceDisplayName,
  initHarmonyDeviceName,
  fallbackDeviceDisplayName,
  normalizeDeviceDisplayName,
  resolveDeviceDisplayName,
} from './device-name.ts';
import { dispatchGatewayPush, onGatewaySyncEvent } from './push-dispatch.ts';
import { RemoteConnections } from './remote-connections.ts';
import type { RemoteConnectionLease } from './remote-leases.ts';
import { connectComputer, createGateway, setUpGateway } from './test/test-gateway.ts';

const userId = 'user-local';
const device = {
  deviceId: 'laptop',
  deviceName: 'Laptop',
  platform: 'linux',
  presence: 'online',
  lastOnlineAt: Date.now(),
  lastOfflineAt: 0,
  connectable: true,
};

test('computers rename themselves and take over names that were given elsewhere', async () => {
  openTestDatabase();
  const account = await setUpGateway();
  const { devices } = account.backend;
  const gateway = createGateway(account, 'desk', () => resolveDeviceDisplayName(userId));
  const management = new DeviceManagement({ gateway, getUserId: () => userId });
  onTestFinished(management.followDevices());
  const release = gateway.requestConnection();
  await eventually(() => gateway.isGatewayConnected()).toBe(true);
  const nameAtGateway = () => devices.find('local', 'desk')?.deviceName;
  expect(nameAtGateway()).toBe(fallbackDeviceDisplayName());

  const renamed = { customName: 'Study', displayName: 'Study' };
  expect(await management.renameCurrentDevice(userId, ' Study ')).toEqual(renamed);
  expect(nameAtGateway()).toBe('Study');
  await expect(management.renameCurrentDevice('somebody', 'x')).rejects.toThrow('signed-in');
  devices.rename('local', 'desk', ' Kit\u0007chen');
  await eventually(() => getDeviceDisplayName(userId)).toBe('Kit chen');

  release();
  await eventually(() => devices.find('local', 'desk')?.presence).toBe('offline');
  devices.rename('local', 'desk', 'Attic');
  onTestFinished(gateway.requestConnection());
  await eventually(() => getDeviceDisplayName(userId)).toBe('Attic');
  expect(nameAtGateway()).toBe('Attic');
  await management.renameCurrentDevice(userId, null);
  expect(getDeviceDisplayName(userId)).toBeNull();
  expect(nameAtGateway()).toBe(fallbackDeviceDisplayName());
});

test('a name that changes while the computer registers reaches the gateway', async () => {
  const account = await setUpGateway();
  let name = 'Desk';
  const gateway = createGateway(account, 'desk', () => name);
  gateway.onGatewayEvent((event) => {
    if (event.kind !== 'state' || event.state !== 'registering') return;
    queueMicrotask(() => {
      name = 'Study';
      gateway.refreshGatewayDeviceDisplayName(userId);
    });
  });
  onTestFinished(gateway.requestConnection());
  const nameAtGateway = () => account.backend.devices.find('local', 'desk')?.deviceName;
  await vi.waitFor(() => expect(nameAtGateway()).toBe('Study'), 10_000);
});

test('names that devices cannot have are refused', () => {
  expect(normalizeDeviceDisplayName('  Büro ')).toBe('Büro');
  for (const [name, message] of [
    ['   ', 'must not be empty'],
    ['ü'.repeat(129), 'must not exceed 256 bytes'],
    ['a\u0007b', 'must not contain control characters'],
  ] as const)
    expect(() => normalizeDeviceDisplayName(name)).toThrow(message);
});

test('the name from HarmonyOS replaces the host name once it is known', () => {
  const host = fallbackDeviceDisplayName();
  const resolved = vi.fn<() => void>();
  const ask = (call: (name: string, callback: (value: unknown) => void) => void) =>
    initHarmonyDeviceName(resolved, 'openharmony', call);
  ask(() => {
    throw new Error('No bridge');
  });
  ask((_name, callback) => callback(' '));
  expect([resolved.mock.calls.length, fallbackDeviceDisplayName()]).toEqual([0, host]);
});

test('a push that a computer wants again, or whose answer was lost, is delivered again but never twice', async () => {
  const account = await setUpGateway();
  await connectComputer(account);
  const received: string[] = [];
  let failures = 1;
  const stop = onGatewaySyncEvent('test', {
    listener: ({ eventKey }) => {
      if (eventKey === 'b' && failures-- > 0) throw new Error('Not now');
      received.push(eventKey);
    },
    retryOnFailure: true,
  });
  onTestFinished(stop);
  const push = (eventKey: string) =>
    account.backend.devices.push('local', [
      { streamId: 'test', eventType: 't', eventKey, data: new Uint8Array() },
    ]);
  push('a');
  push('b');
  await eventually(() => received).toEqual(['a']);
  account.backend.sockets.cut();
  push('c');
  await eventually(() => received.length).toBe(3);
  push('d');
  await eventually(() => received.at(-1)).toBe('d');
  expect(received.toSorted()).toEqual(['a', 'b', 'c', 'd']);
});

test('a failing listener holds up nobody, and only some want the push again', () => {
  const heard: string[] = [];
  const event = (streamId: string) => ({
    streamId,
    eventType: 't',
    eventKey: '',
    data: new Uint8Array(),
  });
  const pack = { mid: 'm', payload: encodePushPack([event('one'), event('two')]) };
  const broken = { mid: 'm', payload: Buffer.from([0x0a, 0x7f]) };
  let isOpen = false;
  const fail = (): never => {
    throw new Error('No');
  };
  const stops = [
    onGatewaySyncEvent('one', { listener: fail, enabled: () => isOpen }),
    onGatewaySyncEvent('two', { listener: () => heard.push('two'), enabled: () => isOpen }),
    onGatewaySyncEvent('two', { listener: () => heard.push('never'), enabled: fail }),
  ];
  expect(dispatchGatewayPush(broken)).toEqual({ status: 200 });
  isOpen = true;
  expect(dispatchGatewayPush(broken)).toEqual({ status: 400 });
  expect(dispatchGatewayPush(pack)).toEqual({ status: 200 });
  stops.push(onGatewaySyncEvent('one', { listener: fail, retryOnFailure: true }));
  expect(dispatchGatewayPush(pack)).toEqual({ status: 503 });
  expect(heard).toEqual(['two', 'two']);
  for (const stop of stops) stop();
});

test('the device stream tells what has changed about which device', () => {
  const changes: unknown[] = [];
  onTestFinished(followDeviceStream());
  onTestFinished(onRemoteTaskDeviceChanged((event) => changes.push(event)));
  const push = (eventType: string, eventKey: string, data = encodeDeviceView(device)) =>
    dispatchGatewayPush({
      mid: 'm',
      payload: encodePushPack([{ streamId: DEVICE_STREAM, eventType, eventKey, data }]),
    });
  push(DEVICE_EVENT.deleted, '');
  push(DEVICE_EVENT.name, '');
  push(DEVICE_EVENT.name, 'laptop');
  push(DEVICE_EVENT.presence, 'laptop', encodeDeviceView({ ...device, deviceId: ' ' }));
  push(DEVICE_EVENT.connection, 'laptop', Buffer.from([0x0a, 0x7f]));
  push('unknown', 'laptop');
  push(DEVICE_EVENT.connectability, 'laptop');
  expect(changes).toEqual([
    { deviceId: 'laptop', change: { kind: 'deleted' } },
    { deviceId: 'laptop', change: { kind: 'name', name: 'Laptop' } },
    { deviceId: 'laptop', change: { kind: 'connectability' } },
  ]);
  // Fields that a later version adds are skipped.
  const later = Buffer.concat([encodeDeviceView(device), Buffer.from([0x4a, 0x01, 0x41])]);
  expect(decodeDeviceView(later)).toEqual(device);
});

function createConnections(gateway: DeviceGateway, policy = { isEnabled: true }) {
  const policyChanged = new Emitter();
  const onError = vi.fn<(error: unknown, deviceId: string) => void>();
  const connections = new RemoteConnections({
    gateway,
    management: new DeviceManagement({ gateway, getUserId: () => userId }),
    policy: {
      areNonLocalSessionsEnabled: () => policy.isEnabled,
      getRollout: () => true,
      onChanged: policyChanged.on,
    },
    onError,
  });
  onTestFinished(() => connections.dispose());
  return { connections, policyChanged, onError };
}

test('a computer connects to the others that accept it, and notices when one leaves', async () => {
  const account = await setUpGateway();
  onTestFinished(followDeviceStream());
  const desk = await connectComputer(account, 'desk');
  const policy = { isEnabled: true };
  const { connections, policyChanged } = createConnections(desk, policy);
  const laptop = createGateway(account, 'laptop');
  const switchOff = laptop.requestConnection();
  const lease = await connections.acquireRemoteConnectionLease();
  const describe = () => connections.describeTargets(lease);
  await eventually(describe).toMatchObject([{ targetDeviceId: 'laptop', connected: true }]);
  switchOff();
  await eventually(describe).toEqual([]);
  onTestFinished(laptop.requestConnection());
  await eventually(describe).toMatchObject([{ targetDeviceId: 'laptop', connected: true }]);
  const project = await connections.captureRemoteProjectConnection('laptop');
  expect([project.controllerDeviceId, project.isCurrent()]).toEqual(['desk', true]);

  for (const id of ['', 'web', 'a\tb', 'ü'.repeat(65)])
    await expect(connections.deleteRemoteTaskDevice(id)).rejects.toMatchObject({
      code: 'REMOTE_DEVICE_ID_INVALID',
    });
  const expired = connections.deleteRemoteTaskDevice('laptop', { isCurrent: () => false });
  await expect(expired).rejects.toMatchObject({ code: 'REMOTE_CONNECTION_STALE' });
  await connections.deleteRemoteTaskDevice('laptop');
  await eventually(() => project.isCurrent()).toBe(false);
  expect(account.backend.devices.list('local').map(({ deviceId }) => deviceId)).toEqual(['desk']);

  policy.isEnabled = false;
  policyChanged.emit();
  expect([lease.isCurrent(), lease.isActive(), describe()]).toEqual([false, false, []]);
  await expect(connections.acquireRemoteConnectionLease()).rejects.toMatchObject({
    code: 'CAPABILITY_UNAVAILABLE',
  });
});

test('of several changes of a connection, the latest holds, and its end before its begin', async () => {
  const { connections } = createConnections(await connectComputer(await setUpGateway()));
  const lease: RemoteConnectionLease = await connections.acquireRemoteConnectionLease();
  const observe = (status: string, updatedAt: number, more: Partial<ConnectionView> = {}) =>
    connections.observeConnection(lease, {
      targetDeviceId: 'laptop',
      controllerDeviceId: 'desk',
      status,
      createdAt: 0,
      updatedAt,
      ...more,
    });
  const isConnected = () => connections.describeTargets(lease)[0]?.connected ?? false;
  observe('ACTIVE', 5, { controllerDeviceId: 'other' });
  observe('ACTIVE', 5, { targetDeviceId: 'desk' });
  observe('SOMETHING', 5);
  expect(connections.describeTargets(lease)).toEqual([]);
  const steps = [
    ['ACTIVE', 5, true],
    ['DISABLED', 5, false],
    ['ACTIVE', 5, false],
    ['ACTIVE', 4, false],
    ['ACTIVE', 6, true],
    ['DELETED', 7, false],
  ] as const;
  for (const [status, updatedAt, expected] of steps) {
    observe(status, updatedAt);
    expect([status, updatedAt, isConnected()]).toEqual([status, updatedAt, expected]);
  }
});

test('a computer that did not answer is connected later', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const client = { getState: () => 'ready' };
  const lease = { client, identity: 'me', deviceId: 'desk' };
  const connect = vi.fn<() => Promise<unknown>>().mockResolvedValue({
    connection: {
      targetDeviceId: 'laptop',
      controllerDeviceId: 'desk',
      status: 'ACTIVE',
      createdAt: 1,
      updatedAt: 1,
    },
  });
  connect.mockImplementationOnce((...request: unknown[]) => {
    const { signal } = request[2] as { signal: AbortSignal };
    return new Promise((_resolve, reject) =>
      signal.addEventListener('abort', () => reject(signal.reason as Error)),
    );
  });
  const gateway = {
    getGatewayConnectionLease: () => lease,
    onGatewayEvent: () => () => {},
  } as unknown as DeviceGateway;
  const management = {
    list: async () => [{ ...device, kind: 'computer' }],
    callDeviceService: connect,
  } as unknown as DeviceManagement;
  const connections = new RemoteConnections({
    gateway,
    management,
    policy: {
      areNonLocalSessionsEnabled: () => true,
      getRollout: () => true,
      onChanged: () => () => {},
    },
  });
  onTestFinished(() => connections.dispose());
  const describe = () => connections.readRemoteConnectionCoordination();
  await vi.advanceTimersByTimeAsync(15_000);
  expect(describe()).toMatchObject([{ unresolved: true, handshakeTimeoutCount: 1 }]);
  // Reading the list before it is time to try again changes nothing.
  connections.refreshRemoteConnections();
  await vi.advanceTimersByTimeAsync(29_000);
  expect(connect).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(1000);
  expect(describe()).toMatchObject([{ connected: true, handshakeTimeoutCount: 0 }]);
});

test('many changes of devices lead to few reads of the list', async () => {
  const account = await setUpGateway();
  const gateway = await connectComputer(account);
  const { connections } = createConnections(gateway);
  const call = vi.spyOn((await gateway.getGatewayClient())!, 'call');
  for (let count = 0; count < 10; count++) connections.refreshRemoteConnections();
  await eventually(() => connections.devices).toMatchObject([{ deviceId: 'desk' }] as DeviceView[]);
  await vi.waitFor(() => expect(call.mock.settledResults).toHaveLength(1));

  const read = (now: number) => connections.assertBackgroundDeviceListReserve('key', now);
  for (let count = 0; count < 20; count++) read(1000);
  expect(() => read(2000)).toThrow(
    expect.objectContaining({ code: 'REJECTED', retryAfterMs: 59_000 }),
  );
  expect(() => read(61_000)).not.toThrow();
});
