import { expect, onTestFinished, test } from 'vitest';
import {
  createCloudDirectoryProvider,
  createDirectoryCall,
} from '#main/lib/cloud-tasks/directory/directory-provider.ts';
import { createRemoteTaskDirectoryProvider } from '#main/lib/cloud-tasks/directory/remote-directory-provider.ts';
import {
  METADATA_PATH,
  METADATA_STREAM,
  type ReportItem,
} from '#shared/device-sync/metadata-api.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { DeviceManagement } from '../../gateway/device-management.ts';
import { onGatewaySyncEvent } from '../../gateway/push-dispatch.ts';
import { session } from '../../gateway/test/session-log.ts';
import { connectComputer, createGateway, setUpGateway } from '../../gateway/test/test-gateway.ts';
import { MetadataClient } from '../metadata-client.ts';
import { DesktopMetadataDirectoryCacheRepository } from './directory-cache.ts';
import { DesktopMetadataDirectoryService } from './directory-service.ts';

const time = '2026-01-01T00:00:00.000000Z';

/** Signs in on a laptop whose user has left a task and a project on the desk's computer. */
async function setUp() {
  const account = await setUpGateway();
  const createSession = () => account.api;
  const client = new MetadataClient({ createSession });
  const desk = createGateway(account, 'desk');
  const disconnect = desk.requestConnection();
  onTestFinished(disconnect);
  await eventually(() => desk.isGatewayConnected()).toBe(true);
  const common = {
    action: 'upsert' as const,
    user_id: account.manager.getUser()!.id,
    device_id: 'desk',
    created_at: time,
    metadata: { session_namespace: 'standard' },
  };
  let title = 'Taxes';
  let version = 0;
  const report = async (archivedAt: string | null = null) => {
    version += 1;
    const updated_at = time.replace('.000000', `.00000${version}`);
    const entry = { ...common, updated_at, pinned: false, session_project_id: 'prj_home' };
    const items: ReportItem[] = [
      { type: 'session_project', ...entry, session_project_name: 'Home' },
      {
        type: 'session',
        ...entry,
        session_id: 'task',
        session_title: title,
        archived_at: archivedAt,
        session_type: 'super',
      },
    ];
    const request = { deviceId: 'desk', sourceInstanceId: 'one', items };
    return client.report(request, new AbortController().signal);
  };
  const publish = (unread: boolean) =>
    desk.publishSessionRecords({
      records: [{ ...session, sessionId: 'task', lastEventSeq: 1, unread }],
      isComplete: true,
    });
  const stopServing = desk.serveRequests(async (method, request) => {
    if (method === 'listSessionEvents') {
      void publish(false);
      return { eventStreamId: session.eventStreamId, events: [], nextSeq: 1, hasMore: false };
    }
    const archived = method === 'archiveSession';
    if (!archived) ({ title } = (request as { patch: { title: string } }).patch);
    void report(archived ? time : null);
    const entry = { sessionId: 'task', title, projectId: null, pinned: false, archived };
    return { session: { ...entry, createdAt: time, updatedAt: time } };
  });
  onTestFinished(stopServing);
  expect((await report()).failure).toBeUndefined();
  const laptop = await connectComputer(account, 'laptop');
  const management = new DeviceManagement({ gateway: laptop, getUserId: () => undefined });
  openTestDatabase();
  const options = {
    client,
    deviceId: 'laptop',
    namespace: 'standard',
    listDevices: () => management.list(),
    cache: new DesktopMetadataDirectoryCacheRepository('scope'),
    log,
  };
  const directory = new DesktopMetadataDirectoryService(options);
  return { directory, disconnect, desk, account, options, publish };
}

test('lists the tasks of another computer, and has it rename them', async () => {
  const { directory, disconnect, desk, account, options } = await setUp();
  const query = { offset: 0, limit: 10 };
  const readTasks = async () => (await directory.load({ kind: 'sessions', ...query })).tasks;
  const computer = { deviceId: 'desk', name: 'The desk', isOnline: true };
  const task = { ref: { id: 'task' }, title: 'Taxes', projectId: 'prj_home', computer };
  expect(await readTasks()).toMatchObject([task]);
  expect((await directory.load({ kind: 'projects', ...query })).projects).toMatchObject([
    { id: 'prj_home', name: 'Home', deviceId: 'desk' },
  ]);
  expect((await directory.load({ kind: 'sessions', pinned: true, ...query })).tasks).toEqual([]);

  const listener = (): void => directory.changed('entries');
  onTestFinished(onGatewaySyncEvent(METADATA_STREAM, { listener }));
  const rename = (name: string) => {
    const remote = { deviceId: 'desk', operationId: crypto.randomUUID() };
    return directory.command({ kind: 'rename-session', id: 'task', name, remote });
  };
  await rename('Taxes 2025');
  await eventually(readTasks).toMatchObject([{ title: 'Taxes 2025' }]);

  disconnect();
  await eventually(() => desk.isGatewayConnected()).toBe(false);
  await expect(rename('Late')).rejects.toThrow('METADATA_COMPUTER_OFFLINE');
  directory.changed();
  expect(await readTasks()).toMatchObject([{ title: 'Taxes 2025', computer: { isOnline: false } }]);

  // The application starts without a connection.
  account.backend.faultInjector.arrange([{ path: METADATA_PATH.sessions, status: 503, times: 9 }]);
  const listDevices = () => Promise.reject(new Error('No connection'));
  const offline = new DesktopMetadataDirectoryService({ ...options, listDevices });
  expect(await offline.load({ kind: 'sessions', ...query })).toMatchObject({
    tasks: [{ title: 'Taxes 2025', computer: { name: 'The desk', isOnline: false } }],
    hasMore: false,
  });
});

test('has another computer archive a task, and hides those of a computer that does not share them', async () => {
  const { directory, options } = await setUp();
  const listDevices = async () =>
    (await options.listDevices()).map((device) => ({ ...device, connectable: false }));
  const unshared = new DesktopMetadataDirectoryService({ ...options, listDevices });
  expect((await unshared.load({ kind: 'sessions', offset: 0, limit: 10 })).tasks).toEqual([]);

  const listener = (): void => directory.changed('entries');
  onTestFinished(onGatewaySyncEvent(METADATA_STREAM, { listener }));
  const readTasks = async () =>
    (await directory.load({ kind: 'sessions', offset: 0, limit: 10 })).tasks;
  expect(await readTasks()).toHaveLength(1);
  const remote = { deviceId: 'desk', operationId: crypto.randomUUID() };
  await directory.command({ kind: 'archive-session', id: 'task', remote });
  await eventually(readTasks).toEqual([]);
});

test('a task that has ended on another computer is unread until the user has seen it', async () => {
  const { account, directory, publish } = await setUp();
  const listener = (): void => directory.changed('entries');
  onTestFinished(onGatewaySyncEvent(METADATA_STREAM, { listener }));
  const readCounts = async () =>
    (await directory.load({ kind: 'sessions', offset: 0, limit: 10 })).tasks.map(
      ({ unreadCount }) => unreadCount,
    );
  expect(await readCounts()).toEqual([0]);

  const call = createDirectoryCall({
    apiBaseUrl: serviceOrigins.api,
    createSession: () => account.api,
  });
  const scope = () => ({ runtimeId: 'test', generation: 1 });
  const computer = createRemoteTaskDirectoryProvider({ call, deviceId: 'desk', scope, log });
  const request = { signal: new AbortController().signal, isCurrent: () => true };
  for (const provider of [createCloudDirectoryProvider(call), computer]) {
    await publish(true);
    await eventually(readCounts).toEqual([1]);
    expect(await computer.unread(request)).toMatchObject([{ taskId: 'task', count: 1 }]);
    await provider.markRead(request, ['task']);
    await eventually(readCounts).toEqual([0]);
  }
});
