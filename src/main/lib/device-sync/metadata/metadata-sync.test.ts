import { eq } from 'drizzle-orm';
import { expect, onTestFinished, test } from 'vitest';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { runMetadataWrite } from '#main/lib/data/db/metadata-write.ts';
import { DirectoryStore } from '#services/local-backend/directory/directory-store.ts';
import {
  type DirectoryRow,
  METADATA_PATH,
  type ReportItem,
} from '#shared/device-sync/metadata-api.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import type { TestAccount } from '#test/account.ts';
import { testIdentityScope } from '#test/identity.ts';
import type { DeviceGateway } from '../gateway/device-gateway.ts';
import { connectComputer, setUpGateway } from '../gateway/test/test-gateway.ts';
import { MetadataClient, queueOf } from './metadata-client.ts';
import { sendProjectCommand } from './project-commands.ts';
import { DesktopMetadataSyncRepository } from './sync-repository.ts';
import { DesktopMetadataSyncService } from './sync-service.ts';

const { identityKey } = testIdentityScope();

/** Syncs the tasks of the test database as those of a computer. */
function startSync({ api }: TestAccount, gateway: DeviceGateway) {
  const scope = {
    authority: 'test',
    userId: 'user-local',
    orgId: null,
    identityKey,
    industry: 'standard',
    namespace: 'standard',
    isolated: true,
    authorizationId: '',
    deviceId: 'desk',
  };
  const repository = new DesktopMetadataSyncRepository({ scope, onQueued: () => service.wake() });
  const errors: string[] = [];
  const service = new DesktopMetadataSyncService({
    repository,
    client: new MetadataClient({ createSession: () => api }),
    canRun: () => gateway.isGatewayConnected(),
    joinChangesMs: 5,
    onError: (code) => errors.push(code),
  });
  repository.register();
  repository.recheckScope();
  onTestFinished(repository.startCapture());
  onTestFinished(() => service.dispose());
  service.wake();
  return { repository, service, errors };
}

const rename = (id: string, name: string): unknown =>
  runMetadataWrite(
    getDatabase(),
    'chats',
    getDatabase().update(chats).set({ name }).where(eq(chats.id, id)),
  );

async function listTasks({ api }: TestAccount): Promise<DirectoryRow[]> {
  const request = { method: 'GET', path: `${METADATA_PATH.sessions}?limit=1000` };
  const { data } = await api.request(request);
  return (data as { items: DirectoryRow[] }).items;
}

const reportsOf = ({ backend }: TestAccount): unknown[] =>
  backend.faultInjector.received.filter(({ path }) => path === METADATA_PATH.reports);

const task = (id: string): ReportItem => ({
  type: 'session',
  action: 'upsert',
  user_id: 'user-local',
  device_id: 'desk',
  created_at: '2026-01-01T00:00:00Z',
  updated_at: '2026-01-01T00:00:00Z',
  pinned: false,
  metadata: { session_namespace: 'standard' },
  session_id: id,
  session_title: id,
  session_project_id: null,
  archived_at: null,
  session_type: 'super',
});

async function setUp() {
  openTestDatabase();
  const account = await setUpGateway();
  return { account, gateway: await connectComputer(account) };
}

test('a renamed task costs one request, and a failure none of its changes', async () => {
  const { account, gateway } = await setUp();
  const { chatId } = createTestConversation({ name: 'Draft' });
  createTestConversation({ name: 'Taxes' });
  const { repository, service, errors } = startSync(account, gateway);
  const listNames = async (): Promise<string[]> =>
    (await listTasks(account)).map(({ name }) => name).toSorted();
  await eventually(() => repository.isAuditDue()).toBe(false);
  expect(await listNames()).toEqual(['Draft', 'Taxes']);

  const before = reportsOf(account).length;
  rename(chatId, 'Letter');
  await eventually(listNames).toEqual(['Letter', 'Taxes']);
  await eventually(() => repository.hasUnsettledReports()).toBe(false);
  expect(reportsOf(account)).toHaveLength(before + 1);

  account.backend.faultInjector.arrange([{ path: METADATA_PATH.reports, status: 500 }]);
  rename(chatId, 'Second letter');
  await eventually(() => errors).toEqual(['METADATA_REQUEST_FAILED']);
  expect(await listNames()).toEqual(['Letter', 'Taxes']);
  service.retryPending();
  await eventually(listNames).toEqual(['Second letter', 'Taxes']);
});

test('a computer reports only its own entries, and nothing once it was removed', async () => {
  const { account } = await setUp();
  const client = new MetadataClient({ createSession: () => account.api });
  const { signal } = new AbortController();
  const send = (deviceId: string, items = [task('a')]) =>
    client.report({ deviceId, sourceInstanceId: 'one', items }, signal);
  expect((await send('desk')).outcomes).toEqual([{ kind: 'confirmed' }]);
  const foreign = { ...task('b'), device_id: 'laptop' };
  expect((await send('desk', [task('a'), foreign])).outcomes).toMatchObject([
    { kind: 'retry' },
    { kind: 'blocked', code: 'METADATA_REPORT_REJECTED' },
  ]);
  expect((await send('laptop', [foreign])).failure?.failure.code).toBe('DEVICE_NOT_REGISTERED');

  account.backend.devices.delete('local', 'desk');
  expect(await listTasks(account)).toEqual([]);
  expect((await send('desk')).outcomes).toMatchObject([{ kind: 'retry' }]);
});

test('a late report changes nothing, and a deleted entry stays deleted', async () => {
  const directory = new DirectoryStore();
  onTestFinished(() => directory.close());
  const report = (second: number, change: Partial<ReportItem> = {}): string => {
    const item = { ...task('a'), ...change, updated_at: `2026-01-01T00:00:0${second}Z` };
    const [receipt] = directory.report('local', 'desk', [item as ReportItem]);
    return `${receipt?.result} ${receipt?.accepted_updated_at.slice(17, 19)}`;
  };
  expect([report(2), report(2), report(1)]).toEqual(['applied 02', 'applied 02', 'ignored 02']);
  expect([report(4, { action: 'delete' }), report(3)]).toEqual(['applied 04', 'ignored 04']);
  expect(directory.list('local')).toEqual([]);
  expect([report(5), directory.list('local').length]).toEqual(['applied 05', 1]);
});

test('the computer that owns a project carries out the commands, once', async () => {
  const { account, gateway } = await setUp();
  const client = new MetadataClient({ createSession: () => account.api });
  const received: unknown[] = [];
  let projectId = 'prj_a';
  const stop = gateway.serveRequests(async (method, request) => {
    const { idempotencyKey, patch } = request as Record<string, { projectId: null } | undefined>;
    received.push([method, idempotencyKey]);
    const times = { createdAt: '2026-01-01T00:00:00Z', updatedAt: '2026-01-01T00:00:00Z' };
    const session = { sessionId: 'task', title: 'Task', pinned: false, ...patch, ...times };
    return patch ? { session } : { projectId, ...times };
  });
  const remote = { deviceId: 'desk', operationId: 'one' };
  const renaming = { kind: 'update-project', id: 'prj_a', name: 'Home', remote } as const;
  const receipt = { session_project_id: 'prj_a', device_id: 'desk', execution: 'completed' };
  expect(await sendProjectCommand(client, renaming)).toMatchObject(receipt);
  const move = { kind: 'move-session', id: 'task', remote } as const;
  await sendProjectCommand(client, { ...move, projectId: null, expectedProjectId: 'prj_a' });
  expect(received).toEqual([
    ['updateProject', 'one'],
    ['updateSession', 'one'],
  ]);
  projectId = 'prj_b';
  const failing = [
    [renaming, 'METADATA_REMOTE_RECEIPT_INVALID'],
    [move, 'METADATA_COMMAND_INVALID'],
    [{ ...renaming, pinned: true }, 'METADATA_COMMAND_INVALID'],
  ] as const;
  for (const [command, code] of failing)
    await expect(sendProjectCommand(client, command)).rejects.toMatchObject({ code });
  stop();
  const elsewhere = { ...renaming, remote: { ...remote, deviceId: 'laptop' } };
  await expect(sendProjectCommand(client, elsewhere)).rejects.toMatchObject({
    failure: { code: 'DEVICE_OFFLINE' },
  });
});

test('an upload does not hold up the lists', () => {
  const cases = [
    ['POST', METADATA_PATH.reports, 'report', 'report'],
    ['GET', METADATA_PATH.records, 'object-reconciliation', 'reconciliation'],
    ['GET', METADATA_PATH.preferences, undefined, 'preferences'],
    ['GET', `${METADATA_PATH.projects}?limit=1`, undefined, 'projects'],
    ['GET', `${METADATA_PATH.projects}/a/sessions`, undefined, 'project-sessions'],
    ['GET', `${METADATA_PATH.sessions}/recent`, undefined, 'recent'],
    ['GET', METADATA_PATH.sessions, undefined, 'sessions'],
    ['GET', `${METADATA_PATH.projects}/a`, undefined, 'commands'],
    ['PATCH', METADATA_PATH.preferences, undefined, 'commands'],
  ] as const;
  for (const [method, path, purpose, queue] of cases)
    expect(queueOf(method, path, purpose)).toBe(queue);
});
