import { setImmediate } from 'node:timers/promises';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setImmediate as nextRound } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { OrphanWatchdog } from '#main/lib/system/orphan-watchdog.ts';
import { silentLogger } from '#shared/logger.ts';
import type { ProgramServerConfig } from '#shared/mcp/server-config.ts';
import { eventually } from '#test/eventually.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { startSecureServer } from '#test/http-servers.ts';
import { isRunning } from '#test/processes.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createConnectorAccessPolicySnapshot } from '../access/access-policy.ts';
import { createEmptyDocument } from '../connectors/connector-document.ts';
import { startHttpEchoServer } from '../test/http-echo-server.ts';
import { openInstance, say } from '../test/instances.ts';
import { echoProgram } from '../test/runtime.ts';
import { ApplicationClients } from './application-clients.ts';
import { McpClientPool } from './client-pool.ts';
import { assertMcpExecutionRequest } from './execution-scope.ts';
import type { PoolClient } from './pool-client.ts';
import { resolveProgramPaths } from './program-files.ts';
import { ProgramTransport } from './program-transport.ts';
import { throttleEvents } from './throttle.ts';
import { RefreshBreaker } from './refresh-breaker.ts';
import { readMcpToolDirectory } from './tool-directory.ts';

test('a local server gets its configured variables and the desktop but not the secrets of the application', async () => {
  vi.stubEnv('SOME_SECRET', 'of the application');
  // Without a display, a server cannot open the browser for a sign-in.
  vi.stubEnv('WAYLAND_DISPLAY', 'wayland-0');
  const names = (await say(openInstance(echoProgram()), 'environment')).split(' ');
  expect(names).toContain('ECHO_KEY');
  expect(names).toContain('PATH');
  expect(names).toContain('WAYLAND_DISPLAY');
  expect(names).not.toContain('SOME_SECRET');
});

test("a variable can name a file in the connector's own folder", () => {
  const config = { command: 'memory', env: { FILE: './memory.jsonl', MODE: '.fast' } };
  expect(
    resolveProgramPaths(config, { home: '/home/ann', workingDirectory: '/data/1' }).env,
  ).toEqual({ FILE: path.resolve('/data/1/memory.jsonl'), MODE: '.fast' });
});

test('a crashed server reports its error output and is restarted by the next call', async () => {
  const instance = openInstance(echoProgram());
  await expect(say(instance, 'crash')).rejects.toThrow('Out of paper');
  expect(instance).toMatchObject({
    status: 'failed',
    diagnosticFailure: { message: 'Out of paper' },
  });
  expect(await say(instance, 'echo', { text: 'again' })).toBe('You said: again');
  expect(instance).toMatchObject({ status: 'connected', diagnosticFailure: undefined });
});

test('a time-out that is longer than any timer does not end the calls at once', async () => {
  const instance = openInstance({ ...echoProgram(), timeout: 9_999_999_999 });
  expect(await say(instance, 'echo', { text: 'hello' })).toBe('You said: hello');
});

test('a missing program gives the failed status instead of an exception', async () => {
  const instance = openInstance({ command: 'no-such-program' });
  await instance.connect();
  expect(instance).toMatchObject({
    status: 'failed',
    diagnosticFailure: { code: 'process_not_found' },
  });
  await expect(say(instance, 'echo')).rejects.toThrow('IDENTITY_CONNECTOR_NOT_CONNECTED');
});

test.each(['program', 'interpreter', 'other version'])(
  "finds the %s that only the user's shell knows",
  async (kind) => {
    const directory = temporaryDirectory();
    const findUserPath = async () => [directory, process.env.PATH].join(path.delimiter);
    if (kind === 'other version') {
      const systemDirectory = temporaryDirectory();
      const outdated = path.join(systemDirectory, 'diary-runtime');
      writeFileSync(outdated, '#!/bin/sh\necho Too old >&2; exit 1', { mode: 0o755 });
      vi.stubEnv('PATH', [systemDirectory, process.env.PATH].join(path.delimiter));
      onTestFinished(() => void vi.unstubAllEnvs());
    }
    symlinkSync(process.execPath, path.join(directory, 'diary-runtime'));
    const { args = [] } = echoProgram() as ProgramServerConfig;
    const script = path.join(directory, 'diary.mjs');
    const lines = ['#!/usr/bin/env diary-runtime', `import ${JSON.stringify(args[0])};`];
    writeFileSync(script, lines.join('\n'), { mode: 0o755 });
    const config =
      kind === 'interpreter' ? { command: script } : { command: 'diary-runtime', args };
    const transport = new ProgramTransport(config, new OrphanWatchdog(), directory, findUserPath);
    onTestFinished(() => transport.close());
    const answer = new Promise((resolve) => {
      transport.onmessage = resolve;
    });
    await transport.start();
    await transport.send({ jsonrpc: '2.0', id: 1, method: 'tools/list' });
    expect(await answer).toMatchObject({ id: 1, result: { tools: expect.anything() } });
  },
);

test("a program trusts the user's own authorities", async () => {
  const { port, authority } = await startSecureServer(['localhost'], (_incoming, outgoing) =>
    outgoing.end('Hello'),
  );
  const directory = temporaryDirectory();
  const file = path.join(directory, 'authority.pem');
  writeFileSync(file, authority);
  vi.stubEnv('NODE_EXTRA_CA_CERTS', file);
  onTestFinished(() => void vi.unstubAllEnvs());
  const script = `fetch('https://localhost:${port}')
    .then((answer) => answer.text(), (error) => error.cause.code)
    .then((text) => console.log(JSON.stringify({ jsonrpc: '2.0', id: 1, result: { text } })));`;
  const config = { command: process.execPath, args: ['-e', script] };
  const transport = new ProgramTransport(config, new OrphanWatchdog(), directory);
  onTestFinished(() => transport.close());
  const answer = new Promise((resolve) => {
    transport.onmessage = resolve;
  });
  await transport.start();
  expect(await answer).toMatchObject({ result: { text: 'Hello' } });
});

test('an HTTP server gets a new session after a restart, and a 401 asks for authorisation', async () => {
  const { url, addTool, forgetSessions, changePassword } = await startHttpEchoServer();
  const instance = openInstance({ url, headers: { Authorization: 'Bearer open' } });
  expect(await say(instance, 'echo', { text: 'one' })).toBe('one');
  forgetSessions();
  expect(await say(instance, 'echo', { text: 'two' })).toBe('two');

  addTool('shout');
  await instance.refreshTools();
  expect(instance.tools.map(({ name }) => name)).toEqual(['echo', 'shout']);

  const stranger = openInstance({ url, headers: { Authorization: 'Bearer guessed' } });
  await stranger.connect();
  expect(stranger).toMatchObject({ status: 'needs-auth', diagnosticFailure: { httpStatus: 401 } });
  await expect(say(stranger, 'echo')).rejects.toThrow('IDENTITY_CONNECTOR_AUTH_REQUIRED');

  changePassword();
  await expect(say(instance, 'echo', { text: 'three' })).rejects.toThrow('AUTH_REQUIRED');
  expect(instance.status).toBe('needs-auth');
});

test('a call to a hanging server can be aborted and does not block other servers', async () => {
  const stop = new AbortController();
  const calls = ['silent', 'plain'].map((mode) =>
    say(openInstance(echoProgram(mode)), 'hang', {}, stop.signal),
  );
  const ends = Promise.allSettled(calls);
  expect(await say(openInstance(echoProgram()), 'echo', { text: 'hi' })).toBe('You said: hi');
  stop.abort();
  expect(await ends).toMatchObject([{ status: 'rejected' }, { status: 'rejected' }]);
});

test('of a result with very many values, only the text is kept', async () => {
  const instance = openInstance(echoProgram('lister'));
  const { signal } = new AbortController();
  const list = (count: number) => instance.callTool('list', { count }, signal);
  expect((await list(1000)).structuredContent).toMatchObject({ values: { length: 1000 } });
  expect(await list(100_000)).toEqual({
    content: [{ type: 'text', text: expect.stringMatching(/^Many\n\[Only the text is shown/) }],
  });
  // Parsing such a message would already hold up the application for seconds.
  await expect(list(1_000_000)).rejects.toThrow('exceeds the size limit');
});

test('a server can add a tool, whose results are not checked against its schema', async () => {
  const instance = openInstance(echoProgram('changing'));
  await say(instance, 'change');
  await eventually(() => instance.tools.map(({ name }) => name)).toContain('added');
  expect(await say(instance, 'added')).toBe('Added');
});

test('a server that floods its output is throttled', async () => {
  const transport = new ProgramTransport(
    echoProgram() as ProgramServerConfig,
    new OrphanWatchdog(),
    temporaryDirectory(),
  );
  onTestFinished(() => transport.close());
  let received = 0;
  transport.onmessage = () => {
    received += 1;
    // Handling a message takes time, which is what the transport throttles.
    for (const until = performance.now() + 0.05; performance.now() < until;);
  };
  await transport.start();
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const params = { name: 'flood' };
  await transport.send({ jsonrpc: '2.0', id: 1, method: 'tools/call', params });
  while (vi.getTimerCount() === 0) await setImmediate();

  // The flood stays paused until the transport's timer fires.
  const beforePause = received;
  for (let turn = 0; turn < 100; turn++) await setImmediate();
  expect(received).toBe(beforePause);
  vi.runOnlyPendingTimers();
  vi.useRealTimers();
  await eventually(() => received).toBeGreaterThan(beforePause);
  expect(await say(openInstance(echoProgram()), 'echo', { text: 'hi' })).toBe('You said: hi');
});

test('a hosted server that floods its event stream is throttled', async () => {
  const endless = new ReadableStream({ pull: (stream) => stream.enqueue(Buffer.from('data: {}')) });
  const headers = { 'content-type': 'text/event-stream' };
  const { body } = throttleEvents(new Response(endless, { headers }));
  const reader = body!.getReader();
  onTestFinished(() => reader.cancel());
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  let received = 0;
  const read = async (): Promise<void> => {
    while (!(await reader.read()).done) {
      received += 1;
      for (const until = performance.now() + 3; performance.now() < until;);
    }
  };
  void read();
  while (vi.getTimerCount() === 0) await setImmediate();

  const beforePause = received;
  for (let turn = 0; turn < 100; turn++) await setImmediate();
  expect(received).toBe(beforePause);
  vi.runOnlyPendingTimers();
  vi.useRealTimers();
  await eventually(() => received).toBeGreaterThan(beforePause);
});

test('a tool listing waits for in-process connectors, and only once for a server that does not start', async () => {
  const { record, scope } = openInstance(echoProgram('silent'));
  const pool = new McpClientPool({
    store: { catalog: () => ({ ...createEmptyDocument(scope.identityKey), connectors: [record] }) },
    accessPolicy: () => createConnectorAccessPolicySnapshot({ mode: 'unrestricted' }),
    fetch,
    workingDirectory: () => temporaryDirectory(),
    watchdog: new OrphanWatchdog(),
    log: silentLogger,
  });
  await runWithTestIdentity(async () => {
    void pool.syncIdentity(scope);
    const isDone = (wait: Promise<void>) =>
      Promise.race([wait.then(() => true), nextRound().then(() => false)]);
    let finishStart = (): void => {};
    pool.trackInProcessStart(new Promise((resolve) => (finishStart = resolve)));
    const first = pool.waitForTools(scope, 1000);
    expect(await isDone(first)).toBe(false);
    await first;
    expect(await isDone(pool.waitForTools(scope, 1000))).toBe(false);
    finishStart();
    expect(await isDone(pool.waitForTools(scope, 1000))).toBe(true);
    await pool.deactivateIdentity();
  });
});

test('closing ends a server that ignores SIGTERM, and its children', async () => {
  const instance = openInstance(echoProgram('stubborn'));
  const processes = (await say(instance, 'processes')).split(' ').map(Number);
  expect(processes.map(isRunning)).toEqual([true, true]);
  await instance.close();
  await eventually(() => processes.map(isRunning)).toEqual([false, false]);
});

test('such a server also ends when the application is killed', async () => {
  const { command, args = [] } = echoProgram('stubborn') as ProgramServerConfig;
  const application = path.join(import.meta.dirname, '../test/doomed-application.ts');
  const child = spawn(process.execPath, ['--import', 'tsx', application, command, ...args], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const [said] = (await once(child.stdout, 'data')) as [Buffer];
  const processes = /(\d+) (\d+)/.exec(said.toString())!.slice(1).map(Number);
  expect(processes.map(isRunning)).toEqual([true, true]);
  const watcher = findShellOf(child.pid!)!;
  process.kill(Number(watcher), 'SIGKILL');
  await eventually(() => [undefined, watcher].includes(findShellOf(child.pid!))).toBe(false);
  child.kill('SIGKILL');
  await eventually(() => processes.map(isRunning)).toEqual([false, false]);
}, 20_000);

function findShellOf(parent: number): string | undefined {
  const children = readFileSync(`/proc/${parent}/task/${parent}/children`, 'utf8').trim();
  const read = (pid: string): string => readFileSync(`/proc/${pid}/cmdline`, 'utf8');
  return children.split(' ').find((pid) => read(pid).startsWith('/bin/sh'));
}

test('tools are read page by page, and repeated, endless or long lists are refused', async () => {
  const page = (name: string, nextCursor?: string) => ({
    tools: [{ name, inputSchema: { type: 'object' } }],
    nextCursor,
  });
  const pages: Record<string, object> = {
    '': page('a', '1'),
    '1': page('b'),
    x: page('c', 'x'),
    z: page('e'.repeat(3_000_000), 'z+'),
    'z+': page('f'.repeat(3_000_000)),
  };
  const client = (start: string) => ({
    getServerCapabilities: () => ({ tools: {} }),
    request: async ({ params: { cursor = start } }: { params: { cursor?: string } }) =>
      pages[cursor] ?? page('d', `${cursor}+`),
  });
  const read = (start: string) =>
    readMcpToolDirectory(client(start) as unknown as Parameters<typeof readMcpToolDirectory>[0]);
  expect(await read('')).toMatchObject({ tools: [{ name: 'a' }, { name: 'b' }], pageCount: 2 });
  await expect(read('x')).rejects.toThrow('repeated cursor');
  await expect(read('y')).rejects.toThrow('does not end');
  await expect(read('z')).rejects.toThrow('too long');
});

test('only consecutive time-outs open the refresh breaker', () => {
  const breaker = new RefreshBreaker();
  const timeout = new Error('Request timed out');
  const record = (...errors: Error[]) => errors.map((error) => breaker.recordFailure(error));
  expect(record(timeout, timeout, new Error('Broken'))).toEqual([false, false, false]);
  expect(breaker.isOpen).toBe(false);
  expect(record(timeout, timeout, timeout)).toEqual([false, false, true]);
  expect(breaker.isOpen).toBe(true);
});

test('an application client can be replaced only by its owner, and is bound to its identity', async () => {
  let isSuspended = false;
  const clients = new ApplicationClients({ changed() {}, isSuspended: () => isSuspended });
  const create = (more: object) =>
    ({ name: 'paint', source: 'nkapp', tools: [], ...more }) as unknown as PoolClient;
  const [one, other] = [create({}), create({})];
  const scope = testIdentityScope();
  await runWithTestIdentity(async () => {
    expect(clients.registerIdentityAppServiceClient(scope, one)).toBe('registered');
    expect(() => clients.registerIdentityAppServiceClient(scope, other)).toThrow('OWNER_CONFLICT');
    clients.registerIdentityAppServiceClient(scope, other, one);
    expect(clients.unregisterIdentityAppRuntimeClient(scope, one)).toBe(false);
    expect(() => clients.registerIdentityAppRuntimeClient(scope, one)).toThrow('NOT_BOUND');
    isSuspended = true;
    const running = create({
      name: 'run',
      runtimeOwner: 'app-runtime',
      appRuntimeIdentity: { appId: 'run', installationId: 'i', packageRevision: '1' },
    });
    expect(clients.registerIdentityAppRuntimeClient(scope, running)).toBe('lifecycle_suspended');
  });
  expect(clients.list(scope)).toEqual([other]);
  expect(other.appRuntimeIdentityScope).toEqual(scope);
  expect(clients.list({ ...scope, activationId: 'later' })).toEqual([]);
});

test('a scoped client is reachable only inside its active execution scope', () => {
  const client = {
    name: 'paint',
    runtimePolicy: { toolExposure: 'scoped' as const, configurationOwner: 'nkapp.x' },
  };
  const session = new AbortController();
  const scope = {
    signal: session.signal,
    appUpstreamName: 'nkapp.x',
    tools: [
      {
        upstreamName: 'paint',
        originalToolName: 'draw',
        adaptorToolName: 'paint__draw',
        _meta: { 'ui/resourceUri': 'ui://canvas' },
      },
    ],
  };
  const ask = (request: Parameters<typeof assertMcpExecutionRequest>[2], within = scope) =>
    assertMcpExecutionRequest(client, within, request);
  ask({ toolName: 'draw' });
  ask({ resourceUri: 'ui://canvas' });
  const outside = 'outside its active execution scope';
  expect(() => ask({ toolName: 'erase' })).toThrow(outside);
  expect(() => ask({ toolName: 'draw' }, { ...scope, appUpstreamName: 'nkapp.y' })).toThrow(
    outside,
  );
  session.abort();
  expect(() => ask({ toolName: 'draw' })).toThrow(outside);
});
