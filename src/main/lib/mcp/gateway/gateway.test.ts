import { once } from 'node:events';
import { type IncomingMessage, request } from 'node:http';
import { text } from 'node:stream/consumers';
import { expect, test, vi } from 'vitest';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { eventually } from '#test/eventually.ts';
import { echoProgram, startTestRuntime } from '../test/runtime.ts';
import { generateAdaptorToolName, listConnectorTools } from './connector-tools.ts';

async function openGateway() {
  const running = await startTestRuntime();
  const { runtime, scope } = running;
  let isRunning = true;
  const turn = { hostTurnId: 'turn-1', signal: new AbortController().signal };
  const agent = {
    chatId: 'chat-1',
    subChatId: 'sub-1',
    getRunningTurn: () => (isRunning ? turn : undefined),
  };
  const load = runWithChatIdentityScope(scope!, () => runtime.openAgentTools(agent));
  const entry = (await load()).mcpServers?.['nk-builtin'];
  if (entry?.type !== 'http') throw new Error('No server over HTTP');
  const headers: Record<string, string> = {
    ...entry.headers,
    'content-type': 'application/json',
    accept: 'application/json, text/event-stream',
  };
  return { ...running, url: entry.url, headers, endTurn: () => (isRunning = false) };
}

/** Node's `fetch` would refuse to send some of these headers. */
async function send(
  url: string,
  headers: Record<string, string>,
  body: unknown,
  method = 'POST',
): Promise<{ status?: number; text: string }> {
  const sent = request(url, { method, headers, agent: false });
  sent.end(typeof body === 'string' ? body : JSON.stringify(body));
  const [response] = (await once(sent, 'response')) as [IncomingMessage];
  return { status: response.statusCode, text: await text(response) };
}

const list = { jsonrpc: '2.0', id: 1, method: 'tools/list' };
const call = (name: string, input = {}, id = 2) => ({
  jsonrpc: '2.0',
  id,
  method: 'tools/call',
  params: { name, arguments: input },
});

test('only programs with the key get in, and only sessions with their capability see tools', async () => {
  const { url, headers, service, scope, waitFor, endTurn, signInAs } = await openGateway();
  service.createCustomMcpServer(scope!, 'echo', echoProgram());
  await waitFor('echo', 'connected');
  const status = async (change: Record<string, string>, body: unknown = list, method = 'POST') =>
    (await send(url, { ...headers, ...change }, body, method)).status;

  expect(await status({})).toBe(200);
  expect(await status({ 'x-api-key': 'guessed' })).toBe(401);
  expect(await status({ 'x-api-key': '', authorization: `Bearer ${headers['x-api-key']}` })).toBe(
    401,
  );
  expect(await status({ origin: 'https://evil.example' })).toBe(403);
  expect(await status({ origin: url })).toBe(403);
  expect(await status({ 'sec-fetch-site': 'cross-site' })).toBe(403);
  expect(await status({ host: 'evil.example' })).toBe(403);
  expect(await status({}, list, 'OPTIONS')).toBe(403);
  expect(await status({}, '', 'GET')).toBe(405);
  expect(await status({ 'content-type': 'text/plain' })).toBe(415);
  expect(await status({}, 'x'.repeat(5_000_000))).toBe(413);
  expect(await status({}, '{"jsonrpc"')).toBe(400);

  const ask = async (body: unknown, change = {}) =>
    (await send(url, { ...headers, ...change }, body)).text;
  const greeting = call('echo__echo', { text: 'hello' });
  const unknown = { 'x-internal-capability': 'guessed' };
  expect(await ask(list)).toContain('echo__echo');
  expect(await ask(list, unknown)).toContain('"tools":[]');
  expect(await ask(greeting)).toContain('You said: hello');
  expect(await ask(greeting, unknown)).toContain('MCP_CAPABILITY_DENIED');
  endTurn();
  expect(await ask(greeting)).toContain('MCP_CAPABILITY_DENIED');
  signInAs('bob');
  expect(await ask(list)).toContain('"tools":[]');
});

test('a call ends with its request, and when the agent takes it back', async () => {
  const { url, headers, builtinTools } = await openGateway();
  const ended = vi.fn<(callId: string) => void>();
  builtinTools.registerTool({
    name: 'wait',
    inputSchema: { type: 'object' },
    run: (_input, { signal, callId }) =>
      new Promise((_resolve, reject) => {
        signal.addEventListener('abort', () => {
          ended(callId);
          reject(new Error('Stopped'));
        });
      }),
  });
  const withdrawn = send(url, headers, call('wait', {}, 10));
  const leaving = request(url, { method: 'POST', headers, agent: false });
  leaving.on('error', () => {});
  leaving.on('response', () => leaving.destroy());
  leaving.end(JSON.stringify(call('wait', {}, 11)));
  await eventually(() => ended).toHaveBeenCalledWith('11');
  const notice = { jsonrpc: '2.0', method: 'notifications/cancelled', params: { requestId: 10 } };
  await send(url, headers, notice);
  expect((await withdrawn).text).toContain('Stopped');
  expect(ended.mock.calls.flat()).toEqual(['11', '10']);
});

test('names that models accept, each for one tool only', () => {
  expect(generateAdaptorToolName('github', 'create_issue')).toBe('github__create_issue');
  const names = [
    ['My notes', 'a'],
    ['My-notes', 'a'],
    ['日程', 'list'],
    ['日历', 'list'],
    ['x', 'y'.repeat(200)],
    ['x', `${'y'.repeat(200)}z`],
  ].map(([server, tool]) => generateAdaptorToolName(server!, tool!));
  expect(new Set(names).size).toBe(names.length);
  for (const name of names) expect(`mcp__nk-builtin__${name}`).toMatch(/^[\w-]{1,128}$/);
});

test('a model sees no tool that is only for the views of a server', () => {
  const tool = (name: string, ui?: unknown) => ({
    name,
    inputSchema: { type: 'object' as const },
    ...(ui === undefined ? {} : { _meta: { ui } }),
  });
  const tools = [
    tool('plain'),
    tool('both', { visibility: ['model', 'app'] }),
    tool('unsaid', {}),
    tool('app', { visibility: ['app'] }),
    tool('none', { visibility: [] }),
    tool('odd', { visibility: ['model', 'other'] }),
    tool('broken', null),
    tool('plain'),
  ];
  const record = { connectorId: 'id', name: 's' } as Parameters<
    typeof listConnectorTools
  >[0][number]['record'];
  const listed = listConnectorTools([{ record, status: 'connected', tools }], {
    connectorDisabledTools: {},
  });
  expect(listed.map(({ tool: { name } }) => name)).toEqual(['plain', 'both', 'unsaid']);
});
