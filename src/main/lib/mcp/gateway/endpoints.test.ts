import { once } from 'node:events';
import { existsSync, readFileSync, rmSync, statSync } from 'node:fs';
import { connect } from 'node:net';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { expect, onTestFinished, test, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { echoProgram, startTestRuntime } from '../test/runtime.ts';
import type { McpAdaptorStatus } from './adaptor-status.ts';
import { DevizOvevMcpAdaptor } from './host-gateway.ts';
import { getDefaultSocketPath } from './ipc-endpoint.ts';
import {
  hasValidHttpAuthToken,
  isAllowedBrowserRequest,
  isAllowedVezevireLocalRequest,
} from './request-checks.ts';

async function connectSocket(socketPath: string) {
  const socket = connect(socketPath);
  onTestFinished(() => void socket.destroy());
  await once(socket, 'connect');
  const lines = createInterface({ input: socket })[Symbol.asyncIterator]();
  const send = (method: string, params: object) =>
    socket.write(`${JSON.stringify({ jsonrpc: '2.0', id: 7, method, params })}\n`);
  const ask = async (method: string, params: object): Promise<string> => {
    send(method, params);
    for (;;) {
      const line = String((await lines.next()).value);
      if (!line.includes('notifications/')) return line;
    }
  };
  return { socket, send, ask };
}

const caller = { _meta: { sourceChatId: 'chat', sourceSubChatId: 'sub-chat' } };

test('in shared mode, socket clients are told apart, authorised, and cancelled when they leave', async () => {
  const running = await startTestRuntime({ isIdentityMode: false });
  const { runtime, service, scope, guards } = running;
  await service.createCustomMcpServer(scope!, 'echo', echoProgram());
  await running.waitFor('echo', 'connected');
  running.openSession();
  const socketPath = runtime.getStatus().socketPath!;
  const [first, second] = [await connectSocket(socketPath), await connectSocket(socketPath)];
  const echo = (text: string) => ({ name: 'echo__echo', arguments: { text }, ...caller });
  const answers = [first.ask('tools/call', echo('one')), second.ask('tools/call', echo('two'))];
  expect((await Promise.all(answers)).map((line) => JSON.parse(line))).toMatchObject([
    { id: 7, result: { content: [{ text: 'You said: one' }] } },
    { id: 7, result: { content: [{ text: 'You said: two' }] } },
  ]);
  expect(await first.ask('tools/call', { name: 'echo__echo' })).toContain('MCP_CAPABILITY_DENIED');
  expect(await first.ask('resources/read', { uri: 'echo://note', ...caller })).toContain('A note');

  guards.setMode('request_approval');
  first.send('tools/call', echo('three'));
  await eventually(guards.pending).toHaveLength(1);
  first.socket.destroy();
  await eventually(guards.pending).toEqual([]);
});

test('in shared mode, socket clients are notified when the tools change', async () => {
  const { runtime, service, scope } = await startTestRuntime({ isIdentityMode: false });
  const { socket, ask } = await connectSocket(runtime.getStatus().socketPath!);
  await ask('tools/list', {});
  let received = '';
  socket.on('data', (chunk) => (received += chunk.toString()));
  await service.createCustomMcpServer(scope!, 'echo', echoProgram());
  await eventually(() => received).toContain('\n');
  expect(received).toContain('notifications/tools/list_changed');
});

test('in identity mode, the private socket serves no tools and comes back when its file is deleted', async () => {
  const { runtime, openSession, stop } = await startTestRuntime();
  openSession();
  const { mode, socketPath = '' } = runtime.getStatus();
  expect(mode).toBe('dual');
  const modes = [path.dirname(socketPath), socketPath].map((file) => statSync(file).mode & 0o777);
  expect(modes).toEqual([0o700, 0o600]);
  rmSync(socketPath);
  await eventually(() => existsSync(socketPath)).toBe(true);
  const { ask } = await connectSocket(socketPath);
  expect(await ask('tools/list', caller)).toContain('Method not found');
  await stop();
  expect(existsSync(socketPath)).toBe(false);
});

test('the socket path is a pipe on Windows and is kept short elsewhere', () => {
  expect(getDefaultSocketPath('C:\\data', 'win32')).toMatch(/^\\\\\.\\pipe\\[\w-]+$/);
  expect(getDefaultSocketPath('/data', 'darwin')).toBe('/data/ipc/mcp.sock');
  expect(getDefaultSocketPath('/long'.repeat(30), 'linux')).not.toContain('/long');
});

test('the gateway reports its status and publishes the channel-proof path, which needs the token', async () => {
  const configFile = path.join(temporaryDirectory(), 'config');
  const onStatusChange = vi.fn<(status: McpAdaptorStatus) => void>();
  const gateway = new DevizOvevMcpAdaptor({
    createHandler: async () => ({ fetch: async () => new Response('MCP'), close: async () => {} }),
    handleChannelProof: async () => new Response('Proof'),
    port: 0,
    configFile: () => configFile,
    onStatusChange,
    log: silentLogger,
  });
  await gateway.ensureMcpAdaptorReady();
  const { vezevireChannelProofUrl: url, headers } = JSON.parse(readFileSync(configFile, 'utf8'));
  const post = (more: object) =>
    fetch(url, { method: 'POST', headers: { 'content-type': 'application/json', ...more } });
  const proof = await post(headers);
  expect(await proof.text()).toBe('Proof');
  // It would name the time after which an idle connection is closed.
  expect(proof.headers.get('keep-alive')).toBeNull();
  expect((await post({})).status).toBe(401);
  gateway.notifyStatusChange();
  await Promise.all([gateway.stop(), gateway.stop()]);
  expect(onStatusChange.mock.calls).toMatchObject([[{ running: true }], [{ running: false }]]);
});

test.each<[string, string[], boolean]>([
  ['::ffff:127.0.0.1', ['Host', 'LOCALHOST:80', 'sec-fetch-mode', 'cors'], true],
  ['::1', ['Host', '[::1]'], true],
  ['10.0.0.1', ['Host', 'localhost'], false],
  ['::1', ['Host', 'localhost:81'], false],
  ['::1', ['Host', 'localhost', 'host', 'localhost'], false],
  ['::1', ['Host', 'localhost', 'Origin', 'http://localhost'], false],
  ['::1', ['Host', 'localhost', 'Sec-Fetch-Site', 'none'], false],
])('channel-proof admission of %s with %j is %s', (remoteAddress, rawHeaders, isAllowed) => {
  const pairs = rawHeaders.flatMap((name, index) =>
    index % 2 === 0 ? [[name.toLowerCase(), rawHeaders[index + 1]]] : [],
  );
  const socket = { remoteAddress, localPort: 80 };
  const request = { headers: Object.fromEntries(pairs), rawHeaders, socket };
  expect(isAllowedVezevireLocalRequest(request)).toBe(isAllowed);
});

test('the default policies accept loopback pages and other places for the token', () => {
  const pages = [
    { origin: 'http://localhost:3000' },
    { origin: 'http://localhost.evil.example' },
    { 'sec-fetch-site': 'Cross-Site' },
  ];
  expect(pages.map((headers) => isAllowedBrowserRequest({ headers }))).toEqual([
    true,
    false,
    false,
  ]);
  const url = new URL('http://localhost/?token=key');
  const request = { headers: {} };
  const strict = { expectedToken: 'key', authPolicy: 'x-api-key-only' } as const;
  expect(hasValidHttpAuthToken(request, url, { expectedToken: 'key' })).toBe(true);
  expect(hasValidHttpAuthToken(request, url, strict)).toBe(false);
  expect(hasValidHttpAuthToken(request, url, { expectedToken: '' })).toBe(false);
});
