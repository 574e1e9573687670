import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { sandboxConversations } from '#main/lib/host-tools/sandbox/conversations.ts';
import { silentLogger } from '#shared/logger.ts';
import { callOriginKey } from '#shared/mcp/call-origin.ts';
import { isRunning } from '#test/processes.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createConnectorRecord } from '../connectors/custom-config.ts';
import { SessionCatalog } from '../gateway/session-catalog.ts';
import { startHttpEchoServer } from '../test/http-echo-server.ts';
import { say } from '../test/instances.ts';
import { echoProgram, startTestRuntime } from '../test/runtime.ts';
import { classifyConnectorDiagnosticFailure } from './connector-failure.ts';
import type { PoolClient } from './pool-client.ts';
import { createConnectorPreparationError } from './preparation.ts';
import { isWrittenSince, listArgumentDirectories } from './program-files.ts';

async function startWithRemoteServer() {
  const [testRuntime, server] = [await startTestRuntime(), await startHttpEchoServer()];
  const { service, scope, waitFor } = testRuntime;
  const config = { url: server.url, headers: { Authorization: 'Bearer open' } };
  await service.createCustomMcpServer(scope!, 'remote', config);
  await waitFor('remote', 'connected');
  const refresh = () => testRuntime.runtime.pool.refreshAllTools(scope!);
  return { ...testRuntime, server, refresh, status: () => service.getServers(scope!)[0]?.status };
}

test("a local server writes into its own directory, and the model gets the files' absolute paths", async () => {
  const { service, scope, waitFor, openSession, dataDirectory } = await startTestRuntime();
  await service.createCustomMcpServer(scope!, 'browser', echoProgram('writer'));
  await waitFor('browser', 'connected');
  const response = await openSession().request('tools/call', { name: 'browser__save' });
  const files = Array.from(response.matchAll(/ is at (.+?\.(?:txt|png))/g), ([, file]) => file!);
  expect(files.map((file) => path.basename(file))).toEqual(['page 1.txt', 'shot.png']);
  expect(files[0]).toContain(dataDirectory);
  expect(readFileSync(files[0]!, 'utf8')).toBe('Saved text');
});

test('only the conversation for which a local server has written a file may read it unasked', async () => {
  const { service, scope, waitFor, openSession } = await startTestRuntime();
  await service.createCustomMcpServer(scope!, 'browser', echoProgram('writer'));
  await waitFor('browser', 'connected');
  const isPage = (file: string): boolean => path.basename(file) === 'page 1.txt';
  const call = async (subChatId: string, name: string, input = {}) => {
    const session = openSession({}, { subChatId });
    await session.request('tools/call', { name, arguments: input });
    return sandboxConversations.readFolders(subChatId, '/').readableRoots.find(isPage);
  };
  const file = await call('own', 'browser__save');
  expect(file).toBeDefined();
  await vi.waitUntil(() => !isWrittenSince(file!, Date.now()));
  expect(await call('other', 'browser__echo', { text: '"page 1.txt"' })).toBeUndefined();
});

test('arguments that are relative to the home directory keep their meaning', async () => {
  const home = temporaryDirectory();
  vi.stubEnv('HOME', home);
  mkdirSync(path.join(home, 'notes'));
  writeFileSync(
    path.join(home, 'server.mjs'),
    readFileSync(path.join(import.meta.dirname, '../test/echo-server.mjs')),
  );
  const { service, scope, waitFor } = await startTestRuntime();
  const config = { command: process.execPath, args: ['server.mjs', 'plain', '~/notes'] };
  await service.createCustomMcpServer(scope!, 'echo', config);
  await waitFor('echo', 'connected');
  expect(listArgumentDirectories(config, home)).toEqual([path.join(home, 'notes')]);
});

test('reconnecting restarts one server and leaves the others alone', async () => {
  const { service, scope, runtime } = await startTestRuntime();
  const names = ['one', 'two'];
  for (const name of names) await service.createCustomMcpServer(scope!, name, echoProgram());
  const readPid = async (name: string) =>
    Number.parseInt(await say(runtime.pool.instances.target(scope!, name), 'processes'));
  const before = await Promise.all(names.map(readPid));
  await service.reconnectServer(scope!, 'one');
  expect(before.map(isRunning)).toEqual([false, true]);
  expect(runtime.pool.getConnected(scope!).map(({ name }) => name)).toEqual(names);
});

test('a program restarts once it runs no call, and answers other calls until then', async () => {
  const { service, scope, runtime, waitFor } = await startTestRuntime();
  await service.createCustomMcpServer(scope!, 'one', echoProgram('patient'));
  await waitFor('one', 'connected');
  const instance = runtime.pool.instances.target(scope!, 'one');
  const readPid = async () => Number.parseInt(await say(instance, 'processes'));
  const held = say(instance, 'hold');
  await setImmediate();
  const restarted = runtime.pool.instances.restartPrograms();
  const first = await readPid();
  await say(instance, 'release');
  expect(await held).toBe('Held');
  await restarted;
  expect([first, await readPid()].map(isRunning)).toEqual([false, true]);
});

test('a call carries its turn, task and model to a remote server, and later requests do not', async () => {
  const { server, openSession, refresh } = await startWithRemoteServer();
  const { request, turn } = openSession();
  const origin = { [callOriginKey]: { model: 'model-1' } };
  await request('tools/call', { name: 'remote__echo', arguments: { text: 'hi' }, _meta: origin });
  const { headers } = server.requests.findLast(({ method }) => method === 'tools/call')!;
  const id = expect.stringMatching(/^[a-f0-9]{32}$/);
  expect(headers).toMatchObject({
    'x-correlation-id': id,
    'x-task-correlation-id': id,
    'x-dovri-model': 'model-1',
  });
  expect(Object.values(headers)).not.toContain(turn.chatId);
  await refresh();
  expect(server.requests.at(-1)?.headers).not.toHaveProperty('x-correlation-id');
});

test('a 401 during a call withdraws the tools, and a refresh does not ask the server again', async () => {
  const { server, openSession, refresh, status } = await startWithRemoteServer();
  const { request } = openSession();
  server.changePassword();
  expect(await request('tools/call', { name: 'remote__echo' })).toContain('needs to re-authorize');
  expect(status()).toBe('needs-auth');
  expect(await request('tools/list')).not.toContain('remote__echo');
  const { length } = server.requests;
  await refresh();
  expect(server.requests).toHaveLength(length);
});

test('a server whose listings keep timing out becomes unhealthy but stays callable', async () => {
  const { server, openSession, refresh, status } = await startWithRemoteServer();
  server.breakListing('timeout');
  for (let count = 0; count < 5; count++) await refresh();
  expect(status()).toBe('unhealthy');
  // The first listing was part of connecting, and the cool-down skips the last two.
  expect(server.requests.filter(({ method }) => method === 'tools/list')).toHaveLength(4);
  const call = { name: 'remote__echo', arguments: { text: 'still here' } };
  expect(await openSession().request('tools/call', call)).toContain('still here');
});

test('a refresh that loses its connection leads to a reconnection', async () => {
  const { server, refresh, status, waitFor } = await startWithRemoteServer();
  server.breakListing('reset');
  await refresh();
  expect(status()).toBe('failed');
  server.breakListing(undefined);
  await waitFor('remote', 'connected');
});

test("the server's policy stops the custom connectors that its rules do not name", async () => {
  const { server, runtime, scope, waitFor } = await startWithRemoteServer();
  const { executionPolicy } = runtime;
  executionPolicy.setServerPolicy({ mode: 'rules', rules: [{ command: 'other' }] });
  await waitFor('remote', 'disabled');
  executionPolicy.setServerPolicy({
    mode: 'rules',
    rules: [{ origin: new URL(server.url).origin }],
  });
  await waitFor('remote', 'connected');
  executionPolicy.setServerPolicy({ mode: 'unheard-of' });
  await waitFor('remote', 'disabled');
  expect(runtime.pool.getAll(scope!)).toEqual([]);
});

test('an in-process connector needs a record, and is asked for its tools before a listing', async () => {
  const { runtime, scope, openSession } = await startTestRuntime();
  const { pool, identityConnectorConfigOwner: store } = runtime;
  const record = { ...createConnectorRecord('desk', {}), source: 'builtin_connector' };
  const prepareTools = vi
    .fn<() => Promise<PoolClient['tools'][number][]>>()
    .mockResolvedValueOnce([{ name: 'click', inputSchema: { type: 'object' } }])
    .mockRejectedValue(new Error('Busy'));
  const client = { tools: [], prepareTools, executeTool: async () => ({ content: [] }) };
  const register = () => pool.registerIdentityExternalClient(scope!, record.connectorId, client);
  await expect(register()).rejects.toThrow('IDENTITY_EXTERNAL_CONNECTOR_NOT_BOUND');
  store.setRuntimeConnector(scope!, 'desk', record);
  pool.setLifecycleSuspended(true, 'test');
  expect(await register()).toBe('lifecycle_suspended');
  expect(pool.getAll(scope!)).toEqual([]);
  pool.setLifecycleSuspended(false, 'test');
  expect(await register()).toBe('registered');

  const { request } = openSession();
  expect(await request('tools/list')).toContain('desk__click');
  expect(await request('tools/list')).toContain('desk__click');
  expect(prepareTools).toHaveBeenCalledTimes(2);
});

test('the tool catalogue separates connected connectors from inactive ones', async () => {
  const { runtime, service, scope, waitFor } = await startWithRemoteServer();
  await service.createCustomMcpServer(scope!, 'broken', { command: 'no-such-program' });
  await waitFor('broken', 'failed');
  const { pool, identityConnectorConfigOwner: store, executionPolicy } = runtime;
  const catalog = new SessionCatalog({
    pool,
    store,
    accessPolicy: executionPolicy.getSnapshot,
    isRegistryDedupEnabled: () => false,
    log: silentLogger,
  });
  expect(catalog.getConnectorToolCatalog(scope!, true)).toMatchObject({
    upstreams: [{ name: 'remote' }],
    inactive: [{ name: 'broken' }],
    records: [{ name: 'remote' }, { name: 'broken' }],
  });
  expect(catalog.getEffectiveToolNames(scope!)).toEqual(['remote__echo']);
  service.setConnectorToolEnabled(scope!, 'remote', 'echo', false);
  expect(catalog.getEffectiveToolNames(scope!)).toEqual([]);
});

test.each<[Partial<PoolClient>, string, string]>([
  [{ status: 'authenticating' }, 'discover', 'needs_auth'],
  [{ status: 'needs-setup' }, 'resolve', 'unavailable'],
  [
    { preparationFailure: { stage: 'connect', code: 'connection_failed' } },
    'connect',
    'connection_failed',
  ],
  [{ status: 'connected' }, 'discover', 'tool_discovery_failed'],
])('a client in state %j fails preparation at "%s" with "%s"', (client, stage, code) => {
  expect(createConnectorPreparationError(client as PoolClient, 'discover')).toMatchObject({
    stage,
    code,
  });
});

test.each([
  ['HTTP 401', false, 'authentication'],
  ['HTTP 401', true, 'unknown'],
  ['Token expired', false, 'authentication'],
  ['Token request timed out', false, 'timeout'],
])('"%s" with statusFieldsOnly %s is classified as %s', (message, statusFieldsOnly, code) => {
  expect(classifyConnectorDiagnosticFailure(new Error(message), statusFieldsOnly).code).toBe(code);
});

test('a failure is explained in the server’s own words, or else by its status', () => {
  const explain = (answer: string): string => {
    const error = new Error(`Error POSTing to endpoint: ${answer}`);
    return classifyConnectorDiagnosticFailure(Object.assign(error, { status: 401 }), true).message;
  };
  expect(explain('Your trial has ended')).toBe('Your trial has ended');
  expect(explain('{}')).toBe('HTTP 401');
});
